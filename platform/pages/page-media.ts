import type { PagePermission } from '../index';
import type { Granted } from './page-frames';
import type { PageLink } from './page-link';

const NOT_ASKED =
  'Your desktop did not ask which screen to share. Its part of xdg-desktop-portal may be missing; after installing it, log in again.';

/**
 * The browser always allows our pages to use devices, because otherwise it would hide the names of the devices. So
 * before every use, this asks the program whether it is allowed.
 */
export function askBeforeCapture(link: PageLink) {
  const devices = globalThis.MediaDevices?.prototype;
  if (!devices) return;
  const { getUserMedia, getDisplayMedia } = devices;
  const refuse = () => new DOMException('Permission denied', 'NotAllowedError');

  async function ask(permission: PagePermission) {
    const allowed = await link.wish({ name: 'permission', permission });
    if (!allowed) throw refuse();
  }

  devices.getUserMedia = async function (this: MediaDevices, wanted) {
    await ask({ name: 'media', camera: Boolean(wanted?.video), microphone: Boolean(wanted?.audio) });
    return getUserMedia.call(this, wanted);
  };

  devices.getDisplayMedia = async function (this: MediaDevices, wanted) {
    await ask({ name: 'display-capture' });
    const source = (await link.wish({ name: 'capture' })) as Granted | null;
    if (!source) throw refuse();
    const video = typeof wanted?.video === 'object' ? wanted.video : {};
    const granted =
      source.kind === 'window'
        ? { video: { ...video, displaySurface: 'window' }, monitorTypeSurfaces: 'exclude' }
        : { video: { ...video, displaySurface: 'monitor' } };
    try {
      // Here the sound of the speakers is a separate input device: the browser can't record sound with a screen.
      const stream = await getDisplayMedia.call(this, { ...wanted, ...granted, audio: false });
      if (source.desktopAsks) await untilShared(stream);
      return stream;
    } finally {
      void link.wish({ name: 'captured' });
    }
  };
}

/**
 * The browser returns a black picture of this size at once, and only then makes the desktop ask the user. If the user
 * agrees, the real picture follows; if not, the track ends.
 */
const STAND_IN_PX = 2;
/** Nobody can read and answer a question this fast. If the track ends sooner, the desktop has not asked. */
const FASTEST_ANSWER_MS = 300;

async function untilShared(stream: MediaStream) {
  const askedAt = performance.now();
  const [track] = stream.getVideoTracks();
  const video = document.createElement('video');
  video.muted = true;
  video.srcObject = stream;
  try {
    await new Promise<void>((resolve, reject) => {
      // A track can still deliver its last picture when it ends.
      const look = () => video.videoWidth > STAND_IN_PX && track?.readyState === 'live' && resolve();
      const refused = () => {
        const wasAsked = performance.now() - askedAt > FASTEST_ANSWER_MS;
        reject(wasAsked ? new DOMException('The user shares nothing.', 'AbortError') : new Error(NOT_ASKED));
      };
      video.addEventListener('resize', look);
      track?.addEventListener('ended', refused);
      if (track?.readyState !== 'live') refused();
      void video.play().catch(() => {});
      look();
    });
  } finally {
    video.srcObject = null;
  }
}
