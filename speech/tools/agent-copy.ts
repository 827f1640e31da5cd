import {
  chmodSync,
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type ToolRole, toolNames } from './find-tool';
import { placeLibraries } from './tool-files';

const AGENT_NAME = 'Tavlo-Transcribe';
const STREAM_AGENT_NAME = 'Tavlo-Transcribe-Stream';

const fileName = (name: string, platform: string) => (platform === 'win32' ? `${name}.exe` : name);

/**
 * Returns the program to start in place of a speech tool. The tools run under our own name, so that users recognise
 * them in the system's list of running programs. For that, each tool gets a copy in `agentFolder`, or a hard link if
 * possible.
 */
export function agentExecutable(tool: string, agentFolder: string, platform: string = process.platform): string {
  const agentNames = [AGENT_NAME, STREAM_AGENT_NAME].map((name) => fileName(name, platform));
  if (!existsSync(tool) || agentNames.includes(basename(tool))) return tool;
  const source = realpathSync(tool);
  const isNamed = (role: ToolRole) => toolNames(role, platform).includes(basename(tool).toLowerCase());
  const role = (['server', 'stream'] as const).find(isNamed) ?? 'cli';
  const folder = join(agentFolder, role);
  const agent = join(folder, fileName(role === 'stream' ? STREAM_AGENT_NAME : AGENT_NAME, platform));
  const note = join(folder, 'source.txt');

  try {
    if (!isFresh(agent, note, source)) renew();
  } catch (error) {
    console.warn('tavlo: a speech tool runs under its own name', error);
    return tool;
  }
  linkLibraryFolder(join(dirname(source), '..', 'lib'), join(agentFolder, 'lib'));
  return agent;

  function renew() {
    // Everything is deleted, because a tool doesn't run with the libraries of an older version.
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true });
    placeLibraries(dirname(source), folder);
    try {
      linkSync(source, agent);
    } catch {
      // The source is on another drive, or belongs to another user.
      copyFileSync(source, agent);
    }
    if ((statSync(agent).mode & 0o111) === 0) chmodSync(agent, 0o755);
    writeFileSync(note, source);
  }
}

function isFresh(agent: string, note: string, source: string): boolean {
  try {
    const [copy, original] = [statSync(agent), statSync(source)];
    return readFileSync(note, 'utf8') === source && copy.size === original.size && copy.mtimeMs >= original.mtimeMs;
  } catch {
    return false;
  }
}

/** Links the folder `../lib`, where package managers put the libraries of a tool. */
function linkLibraryFolder(libraries: string, link: string): void {
  try {
    if (!existsSync(libraries)) return;
    const there = lstatSync(link, { throwIfNoEntry: false });
    if (there?.isDirectory()) return;
    if (there && existsSync(link) && realpathSync(link) === realpathSync(libraries)) return;
    rmSync(link, { force: true });
    symlinkSync(realpathSync(libraries), link, 'junction');
  } catch {
    // The tool also finds its libraries through the variables in its environment.
  }
}
