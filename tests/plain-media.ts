import { createMediaServer } from '../library/media/serve-media';
import { createPictures } from '../platform/linux/desktop/pictures';

/** Serves the files of a folder to pages like the program does, but without an account or encryption. */
export function servePlainMedia(folder: string, library = folder) {
  return createMediaServer({
    folders: () => ({ library, libraryRoot: library, videos: folder, userData: folder }),
    encryption: {
      isEnabled: () => false,
      keyringIsOpen: () => false,
      plaintextSize: () => 0,
      readPlaintextRange: () => {
        throw new Error('Nothing here is encrypted.');
      },
    },
    signedInUserId: () => null,
    askUserId: async () => null,
    pictures: createPictures(),
  });
}
