import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileDigest } from '../../core/download';
import { runProgram } from '../../core/run-program';
import { userError } from '../../core/user-error';
import { follow } from '../tools/download-sources';
import { findFileIn } from '../tools/find-tool';
import { unpackZip } from '../tools/install-tools';
import { placeLibraries, placeProgramFile } from '../tools/tool-files';
import type { OnPercent } from './speaker-engine';
import type { SpeakerPackage } from './speaker-packages';

const UNPACK_LIMIT_MS = 10 * 60_000;

type Archive = Pick<SpeakerPackage, 'file'> & Partial<SpeakerPackage>;

/** Downloads and unpacks an archive. Returns the folder with its content. */
export async function fetchArchive(source: string, { file, sha256 }: Archive, scratch: string, onPercent: OnPercent) {
  const archive = join(scratch, file);
  const unpacked = `${archive}.unpacked`;
  await mkdir(unpacked, { recursive: true });
  await follow(`${source}/${file}`, archive, { onPercent });
  if (sha256 && (await fileDigest(archive)) !== sha256) {
    const sentence = 'The speaker tools download did not match its checksum, so it was not installed.';
    throw userError('WRONG_CHECKSUM', sentence);
  }
  if (file.endsWith('.zip')) await unpackZip(archive, unpacked);
  else await unpackTar(archive, unpacked);
  return unpacked;
}

async function unpackTar(archive: string, folder: string) {
  // Another `tar` in the PATH of Windows may take the colon in a path for the end of a host name.
  const windowsTar = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tar.exe');
  const tar = process.platform === 'win32' ? windowsTar : 'tar';
  const { status } = await runProgram(tar, ['-xf', archive, '-C', folder], { limitMs: UNPACK_LIMIT_MS });
  if (status !== 0) throw userError('INSTALL_INCOMPLETE', 'Could not unpack the speaker tools.');
}

/**
 * Copies a tool and its libraries from an unpacked archive. The tool comes last, because it counts as installed as soon
 * as it exists.
 */
export function placeSpeakerTool(unpacked: string, name: string, folder: string): void {
  const tool = findFileIn([unpacked], name);
  if (!tool) {
    throw userError('INSTALL_INCOMPLETE', 'The speaker download did not include the diarization tool.');
  }
  const besideTool = dirname(tool);
  for (const from of [besideTool, join(dirname(besideTool), 'lib'), join(unpacked, 'lib')]) {
    placeLibraries(from, folder);
  }
  placeProgramFile(tool, join(folder, name));
}
