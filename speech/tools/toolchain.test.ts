import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { createToolchain, type ToolchainOutside } from './toolchain';

const GB = 1024 ** 3;
const LITE_OFF = { TAVLO_LITE_PIPELINE: '0' };

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'toolchain-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
});

function put(path: string, bytes = 100_000) {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), Buffer.alloc(bytes));
  return join(root, path);
}

const toolchain = (given: Partial<ToolchainOutside> = {}) =>
  createToolchain({
    userData: join(root, 'data'),
    resourcesPath: join(root, 'resources'),
    platform: 'linux',
    architecture: 'x64',
    machine: () => ({ totalBytes: 32 * GB, freeBytes: 16 * GB, cpuCount: 8 }),
    environment: {},
    ...given,
  });

test('takes a tool from the first folder that has it, and prefers one of full size to a stub', () => {
  const path = { environment: { PATH: `relative:${join(root, 'elsewhere')}` } };
  expect(toolchain(path).cliPath()).toBe('');
  const places = ['elsewhere/whisper-cli', 'vendor/bin/main', 'resources/whisper/linux-x64/bin/whisper-cli'];
  for (const place of [...places, 'data/whisper/bin/unpacked/build/bin/main']) {
    const tool = put(place);
    expect(toolchain({ ...path, vendor: join(root, 'vendor') }).cliPath()).toBe(tool);
  }
  const stub = put('data/whisper/bin/whisper-cli', 1000);
  expect(toolchain().cliPath()).not.toBe(stub);
  rmSync(join(root, 'data/whisper/bin/unpacked'), { recursive: true });
  expect(toolchain().cliPath()).toBe(stub);
});

test.each([
  [{}, 32, 'tiny.en'],
  [{ WHISPER_MODEL: ' base.en ' }, 32, 'base.en'],
  [LITE_OFF, 8, 'small'],
  [{ ...LITE_OFF, WHISPER_MODEL: 'large' }, 9, 'medium-q5'],
  [LITE_OFF, 0, 'medium-q5'],
])('with the environment %o and %i GB of memory, chooses the model %s for recordings', (environment, totalGb, id) => {
  expect(toolchain({ environment }).defaultModelId(totalGb * GB)).toBe(id);
});

test.each([
  ['no model is installed', {}, 8, [], 'tiny.en'],
  ['both models are installed', {}, 8, ['small', 'tiny.en'], 'small'],
  ['the machine is weak', {}, 2, ['small', 'tiny.en'], 'tiny.en'],
  ['the environment names a model', { WHISPER_LIVE_MODEL: 'medium-q5' }, 2, ['tiny.en', 'medium-q5'], 'medium-q5'],
  ['the lite tier is off', LITE_OFF, 8, ['tiny.en'], 'medium-q5'],
])('chooses the model for live captions when %s', (_, environment, cpuCount, onDisk, id) => {
  const machine = () => ({ totalBytes: 32 * GB, cpuCount });
  const tools = toolchain({ environment, machine });
  for (const model of onDisk) put(`data/whisper/models/${tools.modelFile(model)}`, 1);
  expect(tools.liveStreamModelId()).toBe(id);
});

test('says what is missing until it is installed', () => {
  const intelMac = toolchain({ platform: 'darwin' });
  expect(intelMac.status().cliMessage).toContain('Intel Macs');
  expect(toolchain({ platform: 'win32' }).status()).toMatchObject({ canDownloadCli: true, ready: false });

  const tools = toolchain({ environment: { PATH: '' } });
  if (!tools.homebrewCli()) {
    expect(tools.liveCaptureStatus().liveSetupMessage).toContain(
      `put whisper-cli in ${join(root, 'data/whisper/bin')}`,
    );
  }
  put('data/whisper/bin/whisper-cli');
  tools.noteInstallError(' Download failed (503). ');
  expect(tools.status()).toMatchObject({ ready: false, installError: 'Download failed (503).' });
  expect(tools.liveCaptureStatus()).toMatchObject({
    liveEngine: 'vad',
    liveSetupMessage: 'Live captions could not start. The meeting will still record.',
  });

  put('data/whisper/models/ggml-tiny.en.bin');
  put('data/whisper/bin/whisper-server');
  const ready = tools.liveCaptureStatus();
  expect(ready).toMatchObject({ ready: true, liveReady: true, liveEngine: 'whisper-server' });
  expect(ready).not.toHaveProperty('installError');
  expect(ready).not.toHaveProperty('liveSetupMessage');
});

test('never confuses the test model with the real ones', () => {
  put('data/whisper/models/ggml-tiny.en.bin');
  expect(toolchain({ useTestModel: true }).modelPath()).toBe('');
  const small = put('data/whisper/models/ggml-test.en.bin');
  expect(toolchain({ useTestModel: true }).modelPathForId('small')).toBe(small);
  expect(toolchain().modelPathForId('small')).toBe('');
});
