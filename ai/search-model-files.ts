import { statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { download } from '../core/download';
import { downloadAtomically } from '../core/download-atomically';
import { type UserError, userError } from '../core/user-error';
import type { SearchModelFiles } from '../summarise/models/search-model';

const ADDRESS =
  'https://huggingface.co/onnx-community/embeddinggemma-2-ONNX/resolve/daa72c51243991dfcaf9f9137d2c573d8f7790c0';

/** The weights lie in a file of their own, which the model's file refers to by its name. */
const FILES = [
  {
    path: 'onnx/model_quantized.onnx',
    bytes: 495_165,
    sha256: 'd06edd601f851c633a2519304cbeb8dc6170d7ceb61b436625c17fb9b6e74953',
  },
  {
    path: 'onnx/model_quantized.onnx_data',
    bytes: 313_724_928,
    sha256: '278a7ff1248c3618e4bd11a607fc54f7bdc7778854230f3956d3f86bd9db4f3b',
  },
  {
    path: 'tokenizer.json',
    bytes: 32_170_510,
    sha256: '4d777ef5bdc1aa36227abdfb77c3e49e7b9c892d16e1b6bda41c393504828be4',
  },
  {
    path: 'tokenizer_config.json',
    bytes: 1599,
    sha256: '17bd5d6e9364ca49a534e1502076593317c298d4a663623091ed45388f004874',
  },
];
/** The small model for tests, which knows a hundred words. */
const TEST_FILES = [
  {
    path: 'model_quantized.onnx',
    bytes: 477,
    sha256: 'bd7afb71aa36dcdb2f58b67a97dcdc619f4e86db472e1112a9a46c16bf94cc3f',
  },
  {
    path: 'model_quantized.onnx_data',
    bytes: 63_744,
    sha256: '83b17f6e1c3997068b2aca681731f8113e9d24dd1d42df67fdd0da5c8bf75e06',
  },
  {
    path: 'tokenizer.json',
    bytes: 1919,
    sha256: 'ad21d1c739690e305637e8adb2bb78fb8c889bbf7744111dda76f4d79dc27f32',
  },
  {
    path: 'tokenizer_config.json',
    bytes: 61,
    sha256: '548bfa8c2239bf0a81f0b39133366a44682ee7a7257c6c0b01f7000bb49048f2',
  },
];
const WRONG_FILE = 'The downloaded search model did not match its checksum, so it was removed.';

/** `testModels` is the address of the small models that tests use instead of the real ones. */
type Outside = { userData: string; testModels?: string };

export type SearchModelPlace = SearchModelFiles & { folder: string };

/** Manages the files of the model that finds meetings by their meaning. */
export function createSearchModelFiles({ userData, testModels }: Outside): SearchModelPlace {
  const [address, files] = testModels === undefined ? [ADDRESS, FILES] : [`${testModels}/searchModel`, TEST_FILES];
  const folder = join(userData, 'models', testModels === undefined ? 'embeddinggemma-2-onnx-q8' : 'test-search');
  const totalBytes = files.reduce((sum, { bytes }) => sum + bytes, 0);
  const placeOf = ({ path }: { path: string }) => join(folder, basename(path));
  const isHere = (file: (typeof FILES)[number]) =>
    statSync(placeOf(file), { throwIfNoEntry: false })?.size === file.bytes;

  return {
    folder,
    totalBytes,
    isPresent: () => files.every(isHere),

    async download({ onProgress, signal }) {
      let done = 0;
      for (const file of files) {
        const place = placeOf(file);
        const report = (received: number) => onProgress?.((done + received) / totalBytes);
        const fetch = (part: string) => download(`${address}/${file.path}`, part, { signal, onProgress: report });
        try {
          if (!isHere(file)) await downloadAtomically(place, file, { fetch, wrongFile: WRONG_FILE, signal });
        } catch (error) {
          await rm(`${place}.part`, { force: true });
          const { code, status } = error as UserError;
          throw status ? userError(code, `Search model download failed (${status})`, error) : error;
        }
        done += file.bytes;
      }
    },
  };
}
