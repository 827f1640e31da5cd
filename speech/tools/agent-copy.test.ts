import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { agentExecutable } from './agent-copy';

test('runs a tool under our name, and an updated one with its own libraries', () => {
  const root = mkdtempSync(join(tmpdir(), 'agent-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const put = (path: string, content: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  };
  const install = (version: string) => {
    put(`${version}/bin/whisper-server`, `tool ${version}`);
    put(`${version}/bin/libggml.so.${version}`, version);
    put(`${version}/lib/libwhisper.so`, version);
    rmSync(join(root, 'whisper-server'), { force: true });
    symlinkSync(join(root, version, 'bin', 'whisper-server'), join(root, 'whisper-server'));
  };
  const agents = join(root, 'agents');
  const prepare = () => agentExecutable(join(root, 'whisper-server'), agents);

  install('1');
  const agent = prepare();
  expect(agent).toBe(join(agents, 'server', 'Tavlo-Transcribe'));
  expect(agentExecutable(agent, agents)).toBe(agent);
  // An up-to-date copy isn't replaced.
  put('agents/server/seen', '');
  expect([prepare(), existsSync(join(agents, 'server/seen'))]).toEqual([agent, true]);

  install('2');
  prepare();
  expect(readFileSync(agent, 'utf8')).toBe('tool 2');
  expect(readFileSync(join(agents, 'lib/libwhisper.so'), 'utf8')).toBe('2');
  expect(['1', '2'].map((version) => existsSync(join(agents, `server/libggml.so.${version}`)))).toEqual([false, true]);
  // The tool is rebuilt in place and has the same size as before.
  rmSync(join(root, '2/bin/whisper-server'));
  put('2/bin/whisper-server', 'tool 3');
  utimesSync(join(root, '2/bin/whisper-server'), new Date(), new Date(Date.now() + 5000));
  expect(readFileSync(prepare(), 'utf8')).toBe('tool 3');
});
