import { expect, test, vi } from 'vitest';
import { createCaptureReadiness } from './capture-readiness';

/** Readiness on a machine without speech tools. `brings` says whether installing them also brings the model. */
function readinessWith({ environment = {}, brings = true } = {}) {
  let isInstalled = false;
  const install = vi.fn(async () => {
    await new Promise(setImmediate);
    isInstalled = true;
    return whisper.status();
  });
  const whisper = {
    selectModel: vi.fn(),
    status: () => ({ ready: isInstalled }) as never,
    modelOnDisk: () => (isInstalled && brings ? '/model' : ''),
    modelFile: () => 'ggml-tiny.en.bin',
    install,
  };
  let endDownload = () => {};
  const speakerTools = {
    status: () => ({ ready: false }),
    ensureInstalled: vi.fn(() => new Promise<void>((resolve) => (endDownload = resolve))),
  };
  const readiness = createCaptureReadiness({ whisper, speakerTools, send: () => {}, environment });
  return { ...readiness, install, speakerTools, endDownload: () => endDownload() };
}

test("installs the speech tools once before captures, and doesn't wait for tools that are needed later", async () => {
  const { awaitCaptureReady, install, speakerTools, isDownloading, whenDownloaded, endDownload } = readinessWith();
  expect(await Promise.all([awaitCaptureReady(), awaitCaptureReady()])).toEqual([{ ok: true }, { ok: true }]);
  expect([install.mock.calls.length, speakerTools.ensureInstalled.mock.calls.length]).toEqual([1, 1]);
  expect(isDownloading()).toBe(true);
  endDownload();
  await whenDownloaded();
  expect(isDownloading()).toBe(false);
});

test('reports an install that brings no model, and needs no tools without the lite tier', async () => {
  expect(await readinessWith({ brings: false }).awaitCaptureReady()).toEqual({
    ok: false,
    error: 'ggml-tiny.en.bin is not on disk yet. Check your network and try again.',
  });
  const { awaitCaptureReady, install } = readinessWith({ environment: { TAVLO_LITE_PIPELINE: '0' } });
  expect([await awaitCaptureReady(), install.mock.calls.length]).toEqual([{ ok: true }, 0]);
});
