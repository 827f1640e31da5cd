import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { checkoutFolder } from '../../core/folders';
import { makeMedia } from '../../tests/media';
import { type LocalServices, startLocalServices } from '../../tools/services';
import { sourcesAt } from './download-sources';
import { INSTALL_TIMEOUT_MESSAGE } from './run-tool';
import { createWhisper } from './whisper';

const vendor = join(checkoutFolder, 'vendor', 'whisper');

const hubFolder = mkdtempSync(join(tmpdir(), 'model-hub-'));
let services: LocalServices;
let folder: string;
beforeAll(async () => {
  services = await startLocalServices({ folder: hubFolder });
});
afterAll(async () => {
  await services?.close();
  rmSync(hubFolder, { recursive: true });
});
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'whisper-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

const whisperHere = (given: Partial<Parameters<typeof createWhisper>[0]> = {}) =>
  createWhisper({
    userData: folder,
    resourcesPath: join(folder, 'resources'),
    vendor,
    useTestModel: true,
    sources: sourcesAt(services.addresses.modelHub),
    ...given,
  });

/** Makes the next download fail in this way. */
const disturb = (fault: { cutAfterBytes?: number; silent?: boolean; status?: number }) =>
  services.disturb({ service: 'modelHub', path: '/stored/*', times: 1, ...fault });

test('installs the model, and transcribes speech with the real tool', async () => {
  const onInstalled = vi.fn();
  const buildTools = vi.fn(() => new Promise(() => {}));
  const whisper = whisperHere({ onInstalled, buildTools });
  expect(whisper.status().ready).toBe(false);
  const seen: number[] = [];
  const installs = [whisper.install(({ percent }) => seen.push(percent)), whisper.ensureInstalled()];
  expect((await Promise.all(installs)).map(({ ready }) => ready)).toEqual([true, true]);
  expect(services.calls.filter(({ path }) => path.startsWith('/stored/'))).toHaveLength(1);
  expect([seen[0], seen.at(-1), seen.length > 10]).toEqual([1, 100, true]);
  expect(onInstalled).toHaveBeenCalledOnce();

  // The sources of the tools may have changed, but nobody waits until they are built anew.
  expect(buildTools).not.toHaveBeenCalled();
  for (const _ of ['the start', 'the next meeting']) {
    expect(await whisper.ensureInstalled()).toMatchObject({ ready: true });
  }
  expect(buildTools).toHaveBeenCalledOnce();

  const wav = makeMedia(join(folder, 'speech.wav'), { picture: false, spoken: [{ text: 'The budget is approved.' }] });
  const { cliPath, modelPath, cliArgs, run } = whisper;
  const percents: number[] = [];
  await run(cliPath(), cliArgs(modelPath(), wav, join(folder, 'text')), {
    onPercent: (percent) => percents.push(percent),
  });
  expect(readFileSync(join(folder, 'text.srt'), 'utf8')).toContain('The budget is approved.');
  expect(percents).not.toEqual([]);
});

test('resumes a download that was cut off, but deletes one with the wrong content', async () => {
  const whisper = whisperHere();
  const part = `${whisper.downloadedModelPath()}.part`;
  disturb({ cutAfterBytes: 8_000_000 });
  await expect(whisper.install()).rejects.toMatchObject({ code: 'DOWNLOAD_CUT_OFF' });
  const percents: number[] = [];
  expect(await whisper.install(({ percent }) => percents.push(percent))).toMatchObject({ ready: true });
  expect(percents[1]).toBeGreaterThan(40);

  rmSync(whisper.modelPath());
  writeFileSync(part, 'not the beginning of a model');
  await expect(whisper.install()).rejects.toMatchObject({ code: 'WRONG_CHECKSUM' });
  expect([existsSync(part), whisper.status().ready]).toEqual([false, false]);
  expect(await whisper.install()).toMatchObject({ ready: true });
});

test('ends an install if the server stops responding, the time is up or there is no tool', async () => {
  for (const limit of [{ silenceLimitMs: 200 }, { limitMs: 200 }]) {
    const speakAgain = disturb({ silent: true });
    await expect(whisperHere(limit).install()).rejects.toThrow(INSTALL_TIMEOUT_MESSAGE);
    // The time may be up before the download begins. Then the fault is still waiting for the next one.
    speakAgain();
  }
  // Affects all downloads, because the next request may still be a late one from the install above.
  const deliverAgain = services.disturb({ service: 'modelHub', path: '/stored/*', status: 503 });
  await expect(whisperHere().install()).rejects.toThrow('Download failed (503).');
  deliverAgain();

  const bare = whisperHere({ vendor: undefined, platform: 'darwin', architecture: 'x64', environment: {} });
  await expect(bare.install()).rejects.toThrow('Reinstall Tavlo');
  expect(bare.modelPath()).not.toBe('');
});
