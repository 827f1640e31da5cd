import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { setWorkingFolders } from '../core/working-folder';
import { createPlatform, type PageTraffic } from '../platform';

/** Starts the platform with a page of the test as its interface. `DISPLAY` must name a display. */
export async function startTestPlatform({
  html = '<!doctype html><title>Tavlo</title><body>',
  script = '',
  traffic = {},
}: {
  html?: string;
  script?: string;
  traffic?: Partial<PageTraffic>;
} = {}) {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'tavlo-platform-'));
  const interfaceFolder = join(userDataFolder, 'dist');
  mkdirSync(interfaceFolder);
  setWorkingFolders(userDataFolder);
  writeFileSync(join(interfaceFolder, 'index.html'), `${html}<script src="/page.js"></script>`);
  writeFileSync(join(interfaceFolder, 'page.js'), script);
  await build({
    entryPoints: [join(process.cwd(), 'app', 'window-bridge.ts')],
    outfile: join(interfaceFolder, 'bridge.js'),
    bundle: true,
    format: 'iife',
    target: 'chrome120',
  });
  // The platform installs a desktop entry, which must not end up in the real user's folder.
  process.env.XDG_DATA_HOME = userDataFolder;
  const platform = createPlatform();
  await platform.start({
    userDataFolder,
    interfaceFolder,
    traffic: { request: async () => null, message: () => {}, ...traffic },
    e2eRecording: false,
    packaged: false,
  });
  return {
    platform,
    userDataFolder,
    stop() {
      platform.stop();
      rmSync(userDataFolder, { recursive: true, force: true, maxRetries: 20 });
    },
  };
}
