import type { Capture } from '../../index';

/**
 * Linux with X11 has no permissions of its own for screen, camera and microphone: nothing is asked, nothing can be
 * refused, and there is no settings page to open.
 */
export function createMediaAccess(): Pick<Capture, 'access' | 'askForAccess' | 'openPrivacySettings'> {
  return {
    access: (kind) => (kind === 'screen' ? 'granted' : 'unknown'),
    askForAccess: async () => false,
    openPrivacySettings: async () => {},
  };
}
