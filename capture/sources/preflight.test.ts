import { expect, test } from 'vitest';
import type { MediaAccess, PlatformName } from '../../platform';
import { type MediaOutside, mayUse } from './media-access';
import { type PromptedInput, runCapturePreflight, type ScreenProbe } from './preflight';

type Readings = { screen?: MediaAccess; microphone?: MediaAccess; camera?: MediaAccess };
type System = { platform: PlatformName; readings: Readings; answer?: boolean; probe?: ScreenProbe };

/** A fake system that remembers the user's answers. */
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
    'asks for the microphone, and continues once it is allowed',
    { platform: 'darwin', readings: { microphone: 'not-determined' } },
    { action: 'proceed', reportedMicrophone: 'granted', message: '' },
  ],
  [
    'stops if the camera is refused, but offers to continue without it',
    { platform: 'darwin', readings: { camera: 'not-determined' }, answer: false },
    { action: 'block', missing: ['camera'], settingsPane: 'camera', skipCamera: true, skipMic: false },
  ],
  [
    'offers no way to continue without the screen',
    { platform: 'darwin', readings: { screen: 'denied', camera: 'denied' } },
    { missing: ['screen', 'camera'], settingsPane: 'screen', skipCamera: false },
  ],
  [
    'stops if the screen stays blank although it is allowed',
    { platform: 'darwin', readings: {}, probe: { ok: false, reason: 'blank' } },
    { action: 'block', missing: ['screen'], screen: 'denied', reportedScreen: 'granted', probe: 'blank' },
  ],
  [
    'offers to continue without microphone and camera if Windows blocks them',
    { platform: 'win32', readings: { microphone: 'denied', camera: 'restricted', screen: 'denied' } },
    { missing: ['microphone', 'camera'], settingsPane: 'microphone', skipMic: true, skipCamera: true },
  ],
  [
    'asks for no permissions on Linux',
    { platform: 'linux', readings: { microphone: 'denied' }, probe: { ok: false, reason: 'blank' } },
    { action: 'proceed', missing: [], probe: 'skip' },
  ],
])('before a capture: %s', async (_name, given, expected) => {
  expect(await runCapturePreflight(system(given), both)).toMatchObject(expected);
});

test('lets a page use the microphone only if the user agrees, and the display only once a source is chosen', async () => {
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
