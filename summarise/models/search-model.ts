import { inBackground } from '../../core/in-background';
import type { Settings } from '../../core/settings-values';
import { told } from '../../core/told-failures';
import type { FetchOptions } from './local-model';

/** The state of the model that finds meetings by their meaning, in the form that windows get. */
export type SearchModelStatus = {
  present: boolean;
  bytes: number;
  enabled: boolean;
  downloading: boolean;
  /** The progress of the running or last download, from 0 to 1. */
  progress: number;
  error: string;
  /** Why no online service can be used now. Empty if one can. */
  offline: '' | 'work-offline' | 'no-connection';
};

/** Access to the files of the model, which the code for searches manages. */
export type SearchModelFiles = {
  totalBytes: number;
  isPresent: () => boolean;
  download: (options: FetchOptions) => Promise<unknown>;
};

type Outside = {
  files: SearchModelFiles;
  settings: () => Pick<Settings, 'semanticSearch'>;
  blockedReason: () => SearchModelStatus['offline'];
  send: (status: SearchModelStatus) => void;
  publicMessage: (error: unknown, fallback: string) => string;
};

const LEAST_STEP = 0.01;
const [, NOT_DOWNLOADED] = told.searchModelNotDownloaded;

/** Downloads the search model, but only when the user asks for it, and never twice at the same time. */
export function createSearchModelDownload({ files, settings, blockedReason, send, publicMessage }: Outside) {
  let running: AbortController | null = null;
  let progress = 0;
  let error = '';

  const status = (): SearchModelStatus => ({
    present: files.isPresent(),
    bytes: files.totalBytes,
    enabled: settings().semanticSearch,
    downloading: running !== null,
    progress,
    error,
    offline: blockedReason(),
  });

  async function run(signal: AbortSignal) {
    let shown = 0;
    const onProgress = (fraction: number) => {
      progress = fraction;
      if (fraction - shown < LEAST_STEP) return;
      shown = fraction;
      send(status());
    };
    try {
      await files.download({ signal, onProgress });
      progress = 1;
    } catch (problem) {
      error = signal.aborted ? '' : publicMessage(problem, NOT_DOWNLOADED);
    }
    running = null;
    send(status());
  }

  return {
    status,
    /** Starts the download without waiting for it. */
    startDownload(): SearchModelStatus {
      if (!running) {
        const abort = new AbortController();
        [running, progress, error] = [abort, 0, ''];
        inBackground('tavlo: search model', () => run(abort.signal));
      }
      return status();
    },
    cancelDownload: () => running?.abort(),
  };
}
