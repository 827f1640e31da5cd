/** Lists browser tabs and call windows on macOS, with scripts. */

import { runProgram } from '../../core/run-program';
import type { PlatformName } from '../../platform';
import { isLiveMeetUrl, type ListedWindow, matchMeetingWindow } from './call-windows';

const SCRIPT_LIMIT_MS = 2_000;
const BROWSERS = [
  'Google Chrome',
  'Google Chrome Canary',
  'Chromium',
  'Arc',
  'Brave Browser',
  'Microsoft Edge',
  'Safari',
  'Firefox',
  'Dia',
];
const WHATSAPP = ['WhatsApp', 'WhatsApp Desktop'];

const JOINED = `set AppleScript's text item delimiters to linefeed
return found as text`;

const windowsOf = (programs: string[], line: string) => `set found to {}
set tabCharacter to character id 9
tell application "System Events"
  repeat with listedName in {${programs.map((name) => `"${name}"`).join(', ')}}
    set programName to listedName as text
    try
      repeat with openWindow in windows of process programName
        try
          set end of found to ${line}
        end try
      end repeat
    end try
  end repeat
end tell
${JOINED}`;

/** Inside `tell application`, the word "tab" means a browser's tab, so the tab character is created before. */
const tabsOf = (browser: string, title: string) => `set found to {}
set tabCharacter to character id 9
tell application "${browser}"
  repeat with openWindow in windows
    repeat with openTab in tabs of openWindow
      try
        set end of found to (URL of openTab) & tabCharacter & (${title} of openTab)
      end try
    end repeat
  end repeat
end tell
${JOINED}`;

/**
 * Compiles the script only if its program is running. If a script names a program that isn't installed, macOS asks the
 * user where it is.
 */
const whenRunning = (program: string, script: string) =>
  `if application "${program}" is not running then return ""
return run script "${script.replaceAll('"', '\\"')}"`;

const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

const parseWindowNames = (text: string): ListedWindow[] => linesOf(text).map((name) => ({ name }));

/** Some listings contain the word "tab" instead of the tab character. */
const GLUED = /^(https?:\/\/\S+?)tab(\S.*)$/i;

const parseBrowserTabs = (text: string): ListedWindow[] =>
  linesOf(text).map((line) => {
    const at = line.indexOf('\t');
    if (at >= 0) return { url: line.slice(0, at).trim(), name: line.slice(at + 1).trim() };
    const [, url, name] = GLUED.exec(line) ?? [];
    if (url && name) return { url, name: name.trim() };
    // For a tab without a title, the line is only its address.
    return { name: line, url: isLiveMeetUrl(line) ? line : '' };
  });

const parseOwnedWindows = (text: string): ListedWindow[] =>
  linesOf(text).map((line) => {
    const at = line.indexOf('\t');
    return at < 0 ? { name: line } : { ownerName: line.slice(0, at).trim(), name: line.slice(at + 1).trim() };
  });

const SOURCES: { script: string; parse: (text: string) => ListedWindow[] }[] = [
  { script: windowsOf(BROWSERS, 'name of openWindow as text'), parse: parseWindowNames },
  { script: whenRunning('Google Chrome', tabsOf('Google Chrome', 'title')), parse: parseBrowserTabs },
  { script: whenRunning('Safari', tabsOf('Safari', 'name')), parse: parseBrowserTabs },
  {
    script: windowsOf(WHATSAPP, 'programName & tabCharacter & (name of openWindow as text)'),
    parse: parseOwnedWindows,
  },
];

/** Returns the calls among the windows, each once. */
function meetingWindowsFrom(rows: ListedWindow[]): ListedWindow[] {
  const calls = new Map<string, ListedWindow>();
  for (const row of rows) {
    const match = matchMeetingWindow(row);
    if (!match) continue;
    const { app, title } = match;
    const url = match.joinUrl || row.url || '';
    const key = `${app}:${title}:${url}`;
    if (!calls.has(key)) calls.set(key, { name: title, url, ownerName: row.ownerName ?? '', app });
  }
  return [...calls.values()];
}

async function runScript(script: string): Promise<string> {
  const { status, stdout } = await runProgram('osascript', ['-e', script], {
    limitMs: SCRIPT_LIMIT_MS,
    expected: 'any',
  });
  return status === 0 ? stdout : '';
}

/** Lists the open calls. A script that fails or hangs doesn't affect the others. */
export async function listMeetingWindows(platform: PlatformName, run = runScript): Promise<ListedWindow[]> {
  if (platform !== 'darwin') return [];
  const listed = await Promise.all(SOURCES.map(({ script, parse }) => run(script).then(parse, () => [])));
  return meetingWindowsFrom(listed.flat());
}
