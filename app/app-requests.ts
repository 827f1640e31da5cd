import { statSync } from 'node:fs';
import { userError } from '../core/user-error';
import type { Clipboard, Openers } from '../platform';
import { externalLinkAllowed, openInChrome } from '../platform/links';
import type { BridgeHandlers } from './bridge';

type Parts = {
  version: string;
  clipboard: Pick<Clipboard, 'writeText'>;
  openers: Pick<Openers, 'openAddress' | 'openFolder' | 'revealFile'>;
  showCapture: () => unknown;
  quit: (anyway?: boolean) => unknown;
  restart: (anyway?: boolean) => unknown;
  cancelSignIns: () => Promise<unknown>;
};

const found = (path: unknown) =>
  typeof path === 'string' && path ? statSync(path, { throwIfNoEntry: false }) : undefined;

/** The small requests that belong to the program itself. */
export function appRequests({ version, clipboard, openers, showCapture, quit, restart, cancelSignIns }: Parts) {
  return {
    getVersion: () => version,

    openLink: (address) => {
      if (externalLinkAllowed(address)) openInChrome(address, openers);
    },

    copyText: async (text) => {
      const wanted = String(text ?? '').trim();
      if (!wanted) throw userError('NOTHING_TO_COPY', 'Nothing to copy.');
      await clipboard.writeText(wanted);
    },

    showInFolder: async (path) => {
      if (found(path)) await openers.revealFile(path);
    },

    openFolder: async (path) => {
      // "Opening" a file would run it, if it is a program.
      const entry = found(path);
      if (entry) await (entry.isDirectory() ? openers.openFolder(path) : openers.revealFile(path));
    },

    showCapture: async () => void showCapture(),

    cancelSignIns: async () => void (await cancelSignIns()),

    // Sends the answer before the program ends.
    quit: (anyway) => {
      setImmediate(quit, anyway);
      return true;
    },
    restart: (anyway) => {
      setImmediate(restart, anyway);
      return true;
    },
  } satisfies BridgeHandlers;
}
