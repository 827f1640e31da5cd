import { join } from 'node:path';
import { checkoutFolder } from '../../core/folders';
import { runProgram } from '../../core/run-program';
import { sourcesAt } from './download-sources';

/**
 * Returns what only a run from the checkout has: tools that are built from source, and with `TAVLO_TEST_MODELS=1` small
 * test models from the local services instead of the real ones.
 */
export function checkoutTools(environment = process.env) {
  const build = [join(checkoutFolder, 'tools', 'speech-tools.mjs'), '--quietly'];
  const useTestModel = environment.TAVLO_TEST_MODELS === '1';
  return {
    vendor: join(checkoutFolder, 'vendor', 'whisper'),
    buildTools: (signal?: AbortSignal) =>
      runProgram(process.execPath, build, { signal, folder: checkoutFolder, isInNoHurry: true }),
    ...(useTestModel && { useTestModel, sources: sourcesAt(environment.TAVLO_TEST_MODEL_HUB ?? '') }),
  };
}

/** The same for the tools that separate speakers. The ones for tests only know synthetic voices. */
export const checkoutSpeakerTools = (environment = process.env) => ({
  vendor: join(checkoutFolder, environment.TAVLO_TEST_MODELS === '1' ? 'tests/speaker-tools' : 'vendor'),
});
