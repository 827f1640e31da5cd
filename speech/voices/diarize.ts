import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type DiarizeEngine, diarizeEngine } from '../../core/lite-pipeline';
import { userError } from '../../core/user-error';
import { DOWNLOAD_SOURCES } from '../tools/download-sources';
import type { OnInstallProgress } from '../tools/install-tools';
import { thisMachine } from '../tools/runtime-budget';
import type { SpeakerTurn } from '../transcript-segment';
import { createNemotron } from './nemotron';
import { createSherpa } from './sherpa';
import type { DiarizeOptions, EngineOutside, OnPercent, SpeakerFiles } from './speaker-engine';
import { SPEAKER_PACKAGES } from './speaker-packages';

export type DiarizeStatus = SpeakerFiles & {
  /** Whether the tool and its models are installed. */
  ready: boolean;
  engine: DiarizeEngine;
  engineLabel: string;
  platform: string;
  canDownloadCli: boolean;
};

type Outside = Pick<EngineOutside, 'userData' | 'resourcesPath'> &
  Partial<EngineOutside> & { packages?: typeof SPEAKER_PACKAGES };

export type Diarize = ReturnType<typeof createDiarize>;

const MISSING_MESSAGE = 'Speaker labels are not ready yet. They download in the background and stay on this computer.';

/** Separates the speakers in recordings, and installs the tools for that. */
export function createDiarize({ packages = SPEAKER_PACKAGES, ...given }: Outside) {
  const outside: EngineOutside = {
    sources: DOWNLOAD_SOURCES,
    platform: process.platform,
    architecture: process.arch,
    environment: process.env,
    machine: thisMachine,
    ...given,
  };
  const { platform, architecture, environment } = outside;
  const name = diarizeEngine(environment);
  const engine = { onnx: createSherpa, nemotron3: createNemotron }[name](outside);
  const published = packages[name][`${platform}-${architecture === 'ia32' ? 'x64' : architecture}`];
  const running = new Set<Promise<unknown>>();
  let installing: Promise<DiarizeStatus> | null = null;

  function status(): DiarizeStatus {
    const files = engine.files();
    const { cli, model, segmentation, embedding } = files;
    const ready = Boolean(cli && (model || (segmentation && embedding)));
    return {
      ready,
      engine: name,
      engineLabel: 'Tavlo AI',
      ...files,
      platform,
      canDownloadCli: published !== undefined,
    };
  }

  async function installAll(onProgress: OnInstallProgress): Promise<DiarizeStatus> {
    if (!published) throw userError('TOOL_MISSING', MISSING_MESSAGE);
    const report = (percent: number, label: string) => onProgress({ percent: Math.round(percent), label });
    const scratch = join(engine.folder, 'tmp');
    // A run that was killed may have left its folder behind.
    await rm(scratch, { recursive: true, force: true });
    await mkdir(scratch, { recursive: true });
    try {
      await engine.install(published, scratch, report);
    } finally {
      await rm(scratch, { recursive: true, force: true });
    }
    const installed = status();
    if (!installed.ready) throw userError('INSTALL_INCOMPLETE', engine.incompleteMessage);
    report(100, 'Ready');
    return installed;
  }

  /** Only one install runs at a time. Further callers get its result, but only the first one gets its progress. */
  function install(onProgress: OnInstallProgress = () => {}): Promise<DiarizeStatus> {
    installing ??= installAll(onProgress).finally(() => {
      installing = null;
    });
    return installing;
  }

  return {
    status,
    install,
    missingMessage: () => MISSING_MESSAGE,

    /**
     * Installs missing tools. If there is no download for this machine, the returned status says so, and nothing fails.
     */
    async ensureInstalled(onProgress?: OnInstallProgress): Promise<DiarizeStatus> {
      const now = status();
      return now.ready || !now.canDownloadCli ? now : install(onProgress);
    },

    /**
     * Returns who speaks when in a 16 kHz mono WAV file. Speakers are numbered from 0, and the list is empty if nobody
     * speaks. Rejects if the tools are missing or fail. The transcript then has no speakers.
     */
    diarizeWav(wav: string, onPercent: OnPercent = () => {}, options: DiarizeOptions = {}): Promise<SpeakerTurn[]> {
      const run = status().ready
        ? engine.turns(wav, onPercent, options)
        : Promise.reject(userError('TOOL_MISSING', MISSING_MESSAGE));
      const ended: Promise<unknown> = run.catch(() => {}).finally(() => running.delete(ended));
      running.add(ended);
      return run;
    },

    /** Resolves when the current install and all current runs have ended. Rejects if the install fails. */
    async whenIdle(): Promise<void> {
      const runs = [...running];
      await installing;
      await Promise.all(runs);
    },
  };
}
