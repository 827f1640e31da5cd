import { readFileSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { downloadModel } from '../tools/download-model';
import { findFileIn, findFirstExisting, searchPath } from '../tools/find-tool';
import { runTool } from '../tools/run-tool';
import { libraryEnvironment, placeLibraries, sharedLibrariesIn } from '../tools/tool-files';
import { fetchArchive, placeSpeakerTool } from './install-speaker-tool';
import { type EngineOutside, type SpeakerEngine, timeLimitFor } from './speaker-engine';
import { parseNemotronOutput } from './turn-formats';

const NEMO_TAG = 'v0.2.0';
const NEMO_MODEL_FILE = 'Nemotron-3-Diarization.q8_0.gguf';
/** The exit code if Smart App Control in Windows has blocked a program that it doesn't know. */
const SMART_APP_CONTROL_EXIT = 0xc0e90002;
const SMART_APP_CONTROL_MESSAGE =
  'Speaker labels could not start because Windows Smart App Control blocked the Nemotron tool. In Windows Security, open App & browser control and turn Smart App Control off, then try again. The recording and transcript are not affected.';

/** Separates speakers with a single, larger model. */
export function createNemotron(outside: EngineOutside): SpeakerEngine {
  const { userData, resourcesPath, vendor, sources, platform, architecture, environment } = outside;
  const folder = join(userData, 'diarize-nemotron');
  const bin = join(folder, 'bin');
  const stamp = join(bin, 'nemo-speech-version.txt');
  const models = join(folder, 'models');
  const tool = platform === 'win32' ? 'nemo-speech.exe' : 'nemo-speech';
  const vendorFolders = vendor ? [join(vendor, 'diarize-nemotron')] : [];

  const files = () => ({
    cli:
      (installedTag(stamp) === NEMO_TAG && findFileIn([bin], tool)) ||
      findFileIn([join(resourcesPath, 'diarize-nemotron', 'bin'), ...vendorFolders], tool) ||
      findFirstExisting(searchPath(environment.PATH), [tool]),
    model: findFileIn([models, ...vendorFolders], NEMO_MODEL_FILE),
    segmentation: '',
    embedding: '',
  });

  return {
    folder,
    files,
    incompleteMessage: 'Tavlo AI did not install completely.',

    async turns(wav, onPercent, { signal, isInNoHurry }) {
      onPercent(1);
      const { cli, model } = files();
      const libraries = prepareLibraries(dirname(cli));
      const rttm = `${wav}.rttm`;
      const device = platform === 'darwin' && architecture === 'arm64' ? 'metal' : 'cpu';
      // A file from an earlier run could pass for the result.
      await rm(rttm, { force: true });
      try {
        const values = ['diarize', wav, '--model', model, '--format', 'rttm', '--output', rttm, '--device', device];
        const { stdout, stderr } = await runTool(cli, values, {
          environment: { ...libraryEnvironment([dirname(cli), libraries], environment), NEMO_SPEECH_MODEL_DIR: models },
          onPercent,
          signal,
          isInNoHurry,
          ...(await timeLimitFor(wav)),
        });
        return parseNemotronOutput(`${stdout}\n${stderr}`, await readFile(rttm, 'utf8').catch(() => ''));
      } catch (error) {
        throw explained(error as Error);
      } finally {
        await rm(rttm, { force: true }).catch(() => {});
      }
    },

    async install(from, scratch, report) {
      const reportModel = (percent: number) => report(percent, 'Downloading Tavlo AI');
      reportModel(2);
      const unpacked = await fetchArchive(sources.nemotronTools, from, scratch, (percent) =>
        reportModel(percent * 0.35),
      );
      report(40, 'Installing Tavlo AI');
      // No library of an older version may stay. The new files only count as installed when the stamp exists.
      for (const old of [bin, join(folder, 'lib')]) await rm(old, { recursive: true, force: true });
      placeSpeakerTool(unpacked, tool, bin);
      prepareLibraries(bin);
      await writeFile(stamp, NEMO_TAG);

      reportModel(48);
      const model = join(models, NEMO_MODEL_FILE);
      if (findFirstExisting([models], [NEMO_MODEL_FILE])) return;
      const onPercent = (percent: number) => reportModel(48 + percent * 0.5);
      await downloadModel(`${sources.nemotronModels}/${NEMO_MODEL_FILE}`, model, { mark: 'GGUF' }, { onPercent });
    },
  };
}

function installedTag(stamp: string): string {
  try {
    return readFileSync(stamp, 'utf8').trim();
  } catch {
    return '';
  }
}

/**
 * Copies the tool's libraries to a folder `lib` next to its own, where the tool looks for them. Returns that folder.
 */
function prepareLibraries(toolFolder: string): string {
  const libraries = join(dirname(toolFolder), 'lib');
  const isPrepared = sharedLibrariesIn(libraries).some((name) => !name.toLowerCase().endsWith('.metallib'));
  if (!isPrepared) placeLibraries(toolFolder, libraries);
  return libraries;
}

function explained(error: Error & { exitCode?: number | null }) {
  const isBlocked = (error.exitCode ?? 0) >>> 0 === SMART_APP_CONTROL_EXIT || /0xC0E90002/i.test(error.message);
  if (!isBlocked) return error;
  const { exitCode } = error;
  return Object.assign(new Error(SMART_APP_CONTROL_MESSAGE, { cause: error }), { code: 'TOOL_BLOCKED', exitCode });
}
