import { statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { totalmem } from 'node:os';
import { join } from 'node:path';
import { type DownloadOptions, download } from '../../core/download';
import { downloadAtomically } from '../../core/download-atomically';
import { told } from '../../core/told-failures';
import { type UserError, userError } from '../../core/user-error';

/** A language model in a single file, as its maker has published it. */
export type LocalModel = {
  id: string;
  file: string;
  url: string;
  sha256: string;
  bytes: number;
  /** Machines with less memory aren't offered this model. */
  minRamBytes: number;
  contextTokens: number;
  family?: string;
};

export type FetchOptions = {
  /** Called with the share of the file that is downloaded, from 0 to 1. */
  onProgress?: (fraction: number) => void;
  signal?: AbortSignal;
  silenceLimitMs?: number;
};

export type ModelPlaces = {
  userData: string;
  totalBytes?: number;
  /** The address of the small model for tests. If set, that model replaces all others. */
  testModels?: string;
};

const TEST_MODEL = {
  bytes: 4_617_472,
  sha256: '58a0762f78a9a3fbc92ef773bfc149d3014d8e875ebc9d50dba403f0dcf7e065',
  contextTokens: 2048,
  family: undefined,
};

/**
 * Whether a computer was sold with this much memory. The system reports less, because firmware and graphics take a part
 * of it.
 */
export const isSoldWith = (bytes: number, totalBytes: number) => totalBytes >= (bytes * 7) / 8;

const [, NOT_DOWNLOADED] = told.modelNotDownloaded;
const WRONG_FILE = 'The downloaded model did not match its checksum, so it was removed.';

/**
 * Manages the files of some models, which are in the same folder as all others. `unknown` is the error message for any
 * other id.
 */
export function createModelFolder<Model extends LocalModel>(
  published: readonly Model[],
  unknown: string,
  { userData, totalBytes = totalmem(), testModels }: ModelPlaces,
) {
  const folder = join(userData, 'models');
  const models = testModels === undefined ? published : published.map((model) => inItsPlace(model, testModels));
  const offered = models.filter(({ minRamBytes }) => isSoldWith(minRamBytes, totalBytes));
  const find = (id: string) => models.find((model) => model.id === id);
  const modelPath = ({ file }: Pick<LocalModel, 'file'>) => join(folder, file);
  const partOf = (model: Model) => `${modelPath(model)}.part`;
  const removePart = (model: Model) => rm(partOf(model), { force: true });

  return {
    folder,
    models,
    /** The models for which this machine has enough memory. */
    offered,
    modelPath,
    isKnown: (id: string) => find(id) !== undefined,

    get(id: string): Model {
      const model = find(id);
      if (!model) throw userError('UNKNOWN_MODEL', unknown);
      return model;
    },

    isPresent(id: string): boolean {
      const model = find(id);
      const found = model && statSync(modelPath(model), { throwIfNoEntry: false });
      return Boolean(found?.isFile() && found.size === model?.bytes);
    },

    async fetch(model: Model, { onProgress, ...options }: FetchOptions & Pick<DownloadOptions, 'resume'> = {}) {
      const { url, bytes, sha256 } = model;
      const follow = (received: number) => onProgress?.(Math.min(1, received / bytes));
      const path = modelPath(model);
      try {
        await downloadAtomically(
          path,
          { bytes, sha256, mark: 'GGUF' },
          {
            fetch: (part, resume) => download(url, part, { resume, sha256, ...options, onProgress: follow }),
            wrongFile: WRONG_FILE,
            signal: options.signal,
          },
        );
        return path;
      } catch (error) {
        throw explained(error as UserError);
      }
    },

    partOf,
    removePart,
    async remove(model: Model) {
      await rm(modelPath(model), { force: true });
      await removePart(model);
    },
  };
}

/** Replaces a model with the one for tests, under another file name, so that it is never taken for the real one. */
const inItsPlace = <Model extends LocalModel>(model: Model, testModels: string): Model => ({
  ...model,
  ...TEST_MODEL,
  file: `test-${model.id}.gguf`,
  url: `${testModels}/textModels/test-notes.gguf`,
});

function explained(error: UserError): UserError {
  const { code, status } = error;
  if (status) return Object.assign(userError(code, `Model download failed (${status})`, error), { status });
  return code === 'DOWNLOAD_STALLED' || code === 'DOWNLOAD_CUT_OFF' ? userError(code, NOT_DOWNLOADED, error) : error;
}
