import { expect, test } from 'vitest';
import type { MediaAccess, PlatformName } from '../../platform';
import { type MediaOutside, mayUse } from './media-access';
import { type PromptedInput, runCapturePreflight, type ScreenProbe } from './preflight';

type Readings = { screen?: MediaAccess; microphone?: MediaAccess; camera?: MediaAccess };
type System = { platform: PlatformName; readings: Readings; answer?: boolean; probe?: ScreenProbe };

/** A system that keeps what the user answered. */
function system({ platform, readings, answer = true, probe = { ok: true, reason: 'content' } }: System) {
  const access = { screen: 'granted', microphone: 'granted', camera: 'granted', ...readings } as Required<Readings>;
  return {
    platform,
    readAccess: () => ({ ...access }),
    probeScreen: async () => probe,
    async askForAccess(input: PromptedInput) {
      access[input] = answer ? 'granted' : 'denied';
      return answer;
    },
  };
}
const both = { mic: true, webcam: true };

test.each<[string, System, object]>([
  [
    'asks first and goes on with the answer',
    { platform: 'darwin', readings: { microphone: 'not-determined' } },
    { action: 'proceed', reportedMicrophone: 'granted', message: '' },
  ],
  [
    'a refused question blocks, and the capture may go on without the input',
    { platform: 'darwin', readings: { camera: 'not-determined' }, answer: false },
    { action: 'block', missing: ['camera'], settingsPane: 'camera', skipCamera: true, skipMic: false },
  ],
  [
    'without the screen nothing can be left out',
    { platform: 'darwin', readings: { screen: 'denied', camera: 'denied' } },
    { missing: ['screen', 'camera'], settingsPane: 'screen', skipCamera: false },
  ],
  [
    'a permission that only seems to be there',
    { platform: 'darwin', readings: {}, probe: { ok: false, reason: 'blank' } },
    { action: 'block', missing: ['screen'], screen: 'denied', reportedScreen: 'granted', probe: 'blank' },
  ],
  [
    'microphone and camera are off',
    { platform: 'win32', readings: { microphone: 'denied', camera: 'restricted', screen: 'denied' } },
    { missing: ['microphone', 'camera'], settingsPane: 'microphone', skipMic: true, skipCamera: true },
  ],
  [
    'Linux has no such permissions',
    { platform: 'linux', readings: { microphone: 'denied' }, probe: { ok: false, reason: 'blank' } },
    { action: 'proceed', missing: [], probe: 'skip' },
  ],
])('before a capture: %s', async (_name, given, expected) => {
  expect(await runCapturePreflight(system(given), both)).toMatchObject(expected);
});

test('a page gets a microphone only after the user said yes, and the display only once something is chosen', async () => {
  const asked: string[] = [];
  const outside = (readings: Readings, answer: boolean): MediaOutside => ({
    platform: 'darwin',
    read: (input) => readings[input] ?? 'granted',
    async askForAccess(input) {
      asked.push(input);
      return answer;
    },
  });
  const undecided = { camera: 'not-determined', microphone: 'not-determined' } as const;
  const all = { name: 'media', camera: true, microphone: true };
  const permit = (readings: Readings, answer: boolean, permission: Parameters<typeof mayUse>[1], chosen = false) =>
    mayUse({ ...outside(readings, answer), displayIsGranted: () => chosen }, permission);

  expect(await permit(undecided, true, all)).toBe(true);
  expect(asked).toEqual(['camera', 'microphone']);
  expect(await permit(undecided, false, { name: 'media', camera: false, microphone: false })).toBe(false);
  expect(asked.slice(2)).toEqual(['microphone']);
  expect(await permit({ camera: 'denied' }, true, all)).toBe(false);
  expect(await permit({}, true, { name: 'display-capture' })).toBe(false);
  expect(await permit({}, true, { name: 'display-capture' }, true)).toBe(true);
  expect(await permit({}, true, { name: 'geolocation' }, true)).toBe(false);
});
