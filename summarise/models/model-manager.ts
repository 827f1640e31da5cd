import { userError } from '../../core/user-error';
import { createModelFolder, type FetchOptions, type LocalModel, type ModelPlaces } from './local-model';

const GIB = 1024 ** 3;

/**
 * The default of the setting `localModelId`. Users are no longer offered this model, and it is never downloaded
 * automatically, but it is still used if it is installed.
 */
export const DEFAULT_MODEL = 'gemma-2-2b-it-q4';
export const HIGHER_MODEL_ID = 'gemma-2-9b-it-q4';

type LabelledModel = LocalModel & { label: string; tier: 'default' | 'higher-quality' };

const MODELS: LabelledModel[] = [
  {
    id: DEFAULT_MODEL,
    label: 'Standard on-device AI (offline fallback)',
    tier: 'default',
    file: 'gemma-2-2b-it-Q4_K_M.gguf',
    url: 'https://huggingface.co/bartowski/gemma-2-2b-it-GGUF/resolve/main/gemma-2-2b-it-Q4_K_M.gguf',
    sha256: 'e0aee85060f168f0f2d8473d7ea41ce2f3230c1bc1374847505ea599288a7787',
    bytes: 1_708_582_752,
    contextTokens: 8192,
    minRamBytes: 8 * GIB,
  },
  {
    id: HIGHER_MODEL_ID,
    label: 'Higher-quality on-device AI',
    tier: 'higher-quality',
    file: 'gemma-2-9b-it-Q4_K_M.gguf',
    url: 'https://huggingface.co/bartowski/gemma-2-9b-it-GGUF/resolve/main/gemma-2-9b-it-Q4_K_M.gguf',
    sha256: '13b2a7b4115bbd0900162edcebe476da1ba1fc24e718e8b40d32f6e300f56dfe',
    bytes: 5_761_057_728,
    contextTokens: 8192,
    minRamBytes: 16 * GIB,
  },
];

export type ModelManager = ReturnType<typeof createModelManager>;

/** Manages the models besides the two that users choose between. */
export function createModelManager(places: ModelPlaces) {
  const files = createModelFolder(MODELS, 'That on-device AI model is not available.', places);
  const { folder, offered, get, isPresent, modelPath } = files;

  return {
    folder,
    status: () => offered.map(({ id, label, bytes, tier }) => ({ id, label, bytes, tier, present: isPresent(id) })),
    get,
    isPresent,
    modelPath,
    remove: (id: string) => files.remove(get(id)),

    /** Returns the preferred model if it is installed, or else the largest one that is. */
    pick: (preferred: string): LocalModel | undefined =>
      [...offered.filter(({ id }) => id === preferred), ...offered.toReversed()].find(({ id }) => isPresent(id)),

    /**
     * Always starts from the beginning. After a failure, the partial file is deleted, because it would only take up
     * space.
     */
    async download(id: string, options: Pick<FetchOptions, 'onProgress'> = {}): Promise<string> {
      const model = get(id);
      if (!offered.includes(model)) {
        const needed = Math.round(model.minRamBytes / GIB);
        throw userError('TOO_LARGE', `${model.label} needs at least ${needed} GB of memory.`);
      }
      try {
        return await files.fetch(model, { ...options, resume: false });
      } catch (error) {
        await files.removePart(model);
        throw error;
      }
    },
  };
}
