import { stat } from 'node:fs/promises';
import { BYTES_PER_SAMPLE, SAMPLE_RATE } from '../pcm';
import type { DownloadSources } from '../tools/download-sources';
import type { ToolRun } from '../tools/run-tool';
import type { Machine } from '../tools/runtime-budget';
import type { SpeakerTurn } from '../transcript-segment';
import type { SpeakerHints } from './speaker-count';
import type { SpeakerPackage } from './speaker-packages';

const SHORTEST_LIMIT_MS = 10 * 60_000;

export type OnPercent = (percent: number) => void;

export type DiarizeOptions = SpeakerHints & Pick<ToolRun, 'signal' | 'isInNoHurry'>;

/** The paths of a tool and its models. Empty if a file is missing or not needed. */
export type SpeakerFiles = { cli: string; model: string; segmentation: string; embedding: string };

/** One of the two tools that separate speakers. */
export type SpeakerEngine = {
  folder: string;
  files: () => SpeakerFiles;
  /** Installs the tool and missing models. The folder `scratch` exists, and is deleted afterwards. */
  install: (from: SpeakerPackage, scratch: string, report: (percent: number, label: string) => void) => Promise<void>;
  incompleteMessage: string;
  turns: (wav: string, onPercent: OnPercent, options: DiarizeOptions) => Promise<SpeakerTurn[]>;
};

export type EngineOutside = {
  userData: string;
  resourcesPath: string;
  /** The folder in which a checkout has its own tools and models. */
  vendor?: string;
  sources: DownloadSources;
  platform: string;
  architecture: string;
  environment: NodeJS.ProcessEnv;
  machine: () => Machine;
};

/**
 * Returns the time limit for a speaker tool, which grows with the length of the recording. Without a limit, a tool that
 * hangs would block the end of a meeting.
 */
export async function timeLimitFor(wav: string): Promise<Pick<ToolRun, 'limitMs' | 'limitMessage'>> {
  const audioMs = ((await stat(wav)).size / BYTES_PER_SAMPLE / SAMPLE_RATE) * 1000;
  return {
    limitMs: Math.max(SHORTEST_LIMIT_MS, 2 * audioMs),
    limitMessage: 'Telling the speakers apart took too long.',
  };
}
