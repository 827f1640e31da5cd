import { expect, test } from 'vitest';
import type { Settings } from '../../core/settings-values';
import { parseVmStat } from '../../platform/macos/mac-memory';
import { createHigherModelOffer, type HigherModelProgress, objections } from './higher-model';
import { createModelManager } from './model-manager';

const GIB = 1024 ** 3;
const STRONG = { totalBytes: 32 * GIB, headroomBytes: 12 * GIB, cpuCores: 8, freeDiskBytes: 100 * GIB };
const MODEL = { bytes: 5 * GIB };

test.each([
  ['a strong machine', {}, []],
  ['a machine sold with 16 GB', { totalBytes: 15.3 * GIB }, []],
  ['a machine with an unknown amount of free disk space', { freeDiskBytes: null }, []],
  ['just enough disk space', { freeDiskBytes: 7 * GIB }, []],
  ['a byte less than enough disk space', { freeDiskBytes: 7 * GIB - 1 }, ['not enough disk']],
  [
    'a weak machine',
    { totalBytes: 8 * GIB, headroomBytes: GIB, cpuCores: 2 },
    ['total memory under 16 GB', 'memory headroom under 7 GB', 'fewer than 4 CPU cores'],
  ],
])('checks whether a machine can run the larger model: %s', (_, given, reasons) => {
  expect(objections({ ...STRONG, ...given }, MODEL)).toEqual(reasons);
});

test('counts memory on a Mac that the system can reclaim at once', () => {
  const pages = 'Pages free: 10.\nPages inactive:   100.\nPages speculative:  20.\nPages purgeable: 3.';
  expect(parseVmStat(`Mach Virtual Memory Statistics: (page size of 4096 bytes)\n${pages}`)).toBe(123 * 4096);
  expect(parseVmStat(pages)).toBe(0);
});

test('shows the offer until it is accepted or declined, and again after a failed download', async () => {
  const settings = { higherModelDeclined: false, localModelId: 'fast' } as Settings;
  const told: HigherModelProgress[] = [];
  const failures: ((error: Error) => void)[] = [];
  const offer = createHigherModelOffer({
    settings: { current: () => settings, saveSettings: (patch) => Object.assign(settings, patch) },
    models: {
      ...createModelManager({ userData: '/nowhere' }),
      download: () => new Promise((_, fail) => failures.push(fail)),
    },
    chooseModel: (id) => {
      settings.localModelId = id;
    },
    probe: async () => STRONG,
    freeDisk: () => null,
    send: (progress) => told.push(progress),
  });
  expect(
    (await Promise.all([offer.accept(), offer.accept()])).map(({ show, downloading }) => [show, downloading]),
  ).toEqual([
    [false, true],
    [false, true],
  ]);
  expect(failures).toHaveLength(1);
  failures[0]?.(new Error('Model download failed (503)'));
  await new Promise(setImmediate);
  expect(told).toEqual([{ progress: 0, error: 'Model download failed (503)' }]);
  expect(await offer.state()).toMatchObject({ show: true, downloading: false, error: 'Model download failed (503)' });
  offer.decline();
  expect((await offer.state()).show).toBe(false);
});

test('lists the models that no window offers, if there is enough memory for them', () => {
  const statusWith = (gib: number) => createModelManager({ userData: '/nowhere', totalBytes: gib * GIB }).status();
  expect(statusWith(8)).toEqual([
    expect.objectContaining({ id: 'gemma-2-2b-it-q4', tier: 'default', bytes: 1_708_582_752, present: false }),
  ]);
  expect(statusWith(15.3)).toHaveLength(2);
});
