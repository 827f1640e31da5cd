import type { PagePermission } from '../index';
import type { PageLink } from './page-link';

/**
 * The browser has a standing permission for our pages, so that devices carry their names. The program still decides
 * about every single use, here, before the browser is asked.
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
    const kind = await link.wish({ name: 'capture' });
    if (!kind) throw refuse();
    const video = typeof wanted?.video === 'object' ? wanted.video : {};
    const granted =
      kind === 'window'
        ? { video: { ...video, displaySurface: 'window' }, monitorTypeSurfaces: 'exclude' }
        : { video: { ...video, displaySurface: 'monitor' } };
    try {
      // What the speakers play is an input device of its own here; the browser has no sound for a screen.
      return await getDisplayMedia.call(this, { ...wanted, ...granted, audio: false });
    } finally {
      void link.wish({ name: 'captured' });
    }
  };
}
