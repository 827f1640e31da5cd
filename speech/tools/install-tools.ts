import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fileDigest } from '../../core/download';
import { userError } from '../../core/user-error';
import { downloadModel } from './download-model';
import { DOWNLOAD_SOURCES, type DownloadSources, follow } from './download-sources';
import { findBinaryIn, toolNames } from './find-tool';
import { INSTALL_TIMEOUT_MESSAGE, runTool } from './run-tool';
import { placeLibraries, placeProgramFile } from './tool-files';
import type { SpeechToolStatus, Toolchain } from './toolchain';

const INSTALL_TIMEOUT_MS = 15 * 60_000;
/** The prebuilt tools, which only exist for Windows. The checksum changes with each release. */
const WIN_ZIP = 'whisper-bin-x64.zip';
const WIN_ZIP_SHA256 = 'b1514ebc099765e39fa37eb780b92a140a94c86bb0b3b3d98226b38825979732';
/** The first bytes of a model file. */
const MODEL_MARK = 'lmgg';

export type InstallProgress = { percent: number; label: string };
export type OnInstallProgress = (progress: InstallProgress) => void;

export type InstallOutside = {
  toolchain: Toolchain;
  sources?: DownloadSources;
  /**
   * Builds the tools on systems for which there is no download, unless they are already built from the current sources.
   */
  buildTools?: (signal?: AbortSignal) => Promise<unknown>;
  /** The folder in which it builds them. */
  vendor?: string;
  limitMs?: number;
  silenceLimitMs?: number;
  platform?: string;
  /** Called after a successful install. */
  onInstalled?: () => void;
};

/** Installs what is missing: the selected speech model, and the tool that transcribes. */
export function createInstall({
  toolchain,
  sources = DOWNLOAD_SOURCES,
  buildTools,
  vendor,
  limitMs = INSTALL_TIMEOUT_MS,
  silenceLimitMs,
  platform = process.platform,
  onInstalled = () => {},
}: InstallOutside) {
  const scratch = join(toolchain.folder, 'tmp');
  let running: Promise<SpeechToolStatus> | null = null;
  let hasRenewed = false;

  /** Only one install runs at a time. Further callers get its result, but only the first one gets its progress. */
  function install(onProgress: OnInstallProgress = () => {}): Promise<SpeechToolStatus> {
    if (running) return running;
    const installing = withinLimit((signal) => installMissing(onProgress, signal)).finally(() => {
      running = null;
    });
    running = installing;
    installing.then(onInstalled, () => {});
    return installing;
  }

  async function withinLimit(work: (signal: AbortSignal) => Promise<SpeechToolStatus>) {
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(userError('INSTALL_TIMEOUT', INSTALL_TIMEOUT_MESSAGE)), limitMs);
    try {
      return await work(limit.signal);
    } finally {
      clearTimeout(timer);
    }
  }

  async function installMissing(onProgress: OnInstallProgress, signal: AbortSignal): Promise<SpeechToolStatus> {
    // Another model may be selected while this runs.
    const modelId = toolchain.selectedModel();
    const report = (percent: number, label = 'Downloading Tavlo AI') =>
      onProgress({ percent: Math.round(percent), label });
    report(1);
    if (buildTools && !toolchain.cliPath()) await buildTools(signal);

    const model = toolchain.downloadedModelPath(modelId);
    if (!existsSync(model)) {
      const address = `${sources.speechModels}/${basename(model)}?download=true`;
      const onPercent = (percent: number) => report(percent * 0.7);
      const proof = { ...toolchain.model(modelId), mark: MODEL_MARK };
      await downloadModel(address, model, proof, { onPercent, signal, silenceLimitMs });
    }
    if (platform === 'win32' && !toolchain.cliPath()) {
      report(75);
      await installWindowsTools((percent) => report(75 + percent * 0.2), signal);
    }
    if (!toolchain.cliPath() && toolchain.homebrewCli()) {
      report(75, 'Installing Tavlo AI');
      await runTool(toolchain.brewBin(), ['install', 'whisper.cpp'], { environment: toolchain.spawnEnv(), signal });
    }
    await rm(scratch, { recursive: true, force: true });

    if (!toolchain.modelPathForId(modelId)) throw userError('INSTALL_INCOMPLETE', 'Tavlo AI did not install.');
    if (!toolchain.cliPath()) throw userError('TOOL_MISSING', toolchain.missingMessage());
    report(100, 'Ready');
    return toolchain.status();
  }

  async function installWindowsTools(onPercent: (percent: number) => void, signal: AbortSignal) {
    const archive = join(scratch, 'whisper-bin.zip');
    const unpacked = join(scratch, 'bin');
    await rm(unpacked, { recursive: true, force: true });
    await mkdir(unpacked, { recursive: true });
    await follow(`${sources.speechTools}/${WIN_ZIP}`, archive, { onPercent, signal, silenceLimitMs });
    if ((await fileDigest(archive, signal)) !== WIN_ZIP_SHA256) {
      await rm(archive);
      const sentence = 'The transcription tool download did not match its checksum, so it was not installed.';
      throw userError('WRONG_CHECKSUM', sentence);
    }
    await unpackZip(archive, unpacked, signal);
    copyCli(unpacked, join(toolchain.folder, 'bin'), platform);
  }

  return {
    install,
    /**
     * Deletes the downloaded speech model if its file is damaged, for example because it was only half copied from
     * another computer. Otherwise, it would count as installed, and nothing could ever be transcribed. Returns whether it
     * was deleted.
     */
    async removeDamagedModel(): Promise<boolean> {
      const path = toolchain.modelOnDisk();
      const { sha256 } = toolchain.model();
      if (!path || !sha256 || (await fileDigest(path)) === sha256) return false;
      await rm(path, { force: true });
      return true;
    },
    /** Resolves when the running install has ended, successfully or not. `status` tells whether the tools are ready. */
    installSettled: () =>
      running?.then(
        () => {},
        () => {},
      ),
    async ensureInstalled(onProgress?: OnInstallProgress): Promise<SpeechToolStatus> {
      const status = toolchain.status();
      if (!status.ready) return install(onProgress);
      // After an update of the checkout, its older tools work until the new ones are built. This function is called for
      // every meeting, but a build that has failed is only tried again after the next start of the program. Tools that
      // the user has installed stay in use.
      if (!hasRenewed && vendor && status.cli.startsWith(vendor)) {
        hasRenewed = true;
        void buildTools?.();
      }
      return status;
    },
  };
}

/** Unpacks an archive with PowerShell. */
export async function unpackZip(archive: string, folder: string, signal?: AbortSignal): Promise<void> {
  const quoted = (path: string) => `'${path.replaceAll("'", "''")}'`;
  const command = `Expand-Archive -Force -LiteralPath ${quoted(archive)} -DestinationPath ${quoted(folder)}`;
  const powershell = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32/WindowsPowerShell/v1.0/powershell.exe');
  await runTool(powershell, ['-NoProfile', '-Command', command], { signal });
}

/**
 * Copies the tools from an unpacked archive. The transcriber comes last, because its presence means that all are ready.
 */
function copyCli(unpacked: string, folder: string, platform: string): void {
  const cli = findBinaryIn(unpacked, toolNames('cli', platform));
  if (!cli) {
    const sentence = 'The Tavlo AI download did not include the transcription tool.';
    throw userError('INSTALL_INCOMPLETE', sentence);
  }
  const server = findBinaryIn(unpacked, toolNames('server', platform));
  placeLibraries(dirname(cli), folder);
  for (const tool of [server, cli].filter(Boolean)) placeProgramFile(tool, join(folder, basename(tool)));
}
