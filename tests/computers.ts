import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import type { Rectangle } from '../platform';
import { environmentFor, type LocalServices, startLocalServices } from '../tools/services';
import { openBrowser } from './browser';
import { giveTo, removeFolder, startBus } from './desktop';
import { openTestDisplay, type ScreenOptions } from './display';
import { freePort } from './free-port';
import { type Computer, programIn } from './program';
import type { WaylandDesktop } from './wayland-desktop';

/**
 * Relays connections to the local services. They only accept the user who runs them, so programs of another user must
 * connect through here.
 */
async function passOn(addresses: LocalServices['addresses'], closing: (() => unknown)[]) {
  const passed = { ...addresses };
  for (const [name, address] of Object.entries(addresses)) {
    const relay = createServer((socket) => {
      const service = connect(Number(new URL(address).port), '127.0.0.1');
      pipeline(socket, service, socket, () => {});
    });
    await new Promise<void>((listening) => relay.listen(0, '127.0.0.1', listening));
    closing.push(() => relay.close());
    passed[name as keyof typeof passed] = `http://127.0.0.1:${(relay.address() as AddressInfo).port}`;
  }
  return passed;
}

/**
 * Opens computers that share nothing but the account service. Each has the built program, a keyring and a home folder
 * of its own. `addressOpened` returns what the program opens in the user's browser. All of them load it in the single
 * `page`.
 */
export async function openComputers(screen: ScreenOptions = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-computers-'));
  const display = await openTestDisplay(screen);
  const services = await startLocalServices({
    folder: join(folder, 'services'),
    ports: { accountApi: 0, webConsole: 0, hostedAi: 0, hostedAuth: 0 },
  });
  const browser = await openBrowser();
  const page = await browser.newPage();
  const closing: (() => unknown)[] = [];

  return {
    services,
    page,
    colourAt: display.colourAt,

    /** Adds a computer on the shared display, or on a desktop of its own. */
    async add(name: string, computer: Computer = {}, desktop?: WaylandDesktop) {
      const home = join(folder, name);
      const opened = join(home, 'opened');
      mkdirSync(join(home, 'bin'), { recursive: true });
      writeFileSync(join(home, 'bin', 'xdg-open'), `#!/bin/sh\necho "$1" >> "${opened}"\n`);
      chmodSync(join(home, 'bin', 'xdg-open'), 0o755);
      const bus = desktop?.session ?? (await startBus());
      if (!desktop) closing.push(bus.stop);
      chmodSync(folder, 0o711);
      for (const path of [home, join(home, 'bin')]) giveTo(desktop?.user ?? {}, path);
      await bus.unlockKeyring();
      const addresses = desktop?.user.uid ? await passOn(services.addresses, closing) : services.addresses;
      const program = programIn(
        {
          ...environmentFor({ addresses }),
          TAVLO_RETURN_PORT: String(await freePort()),
          ...computer,
          DISPLAY: display.name,
          DBUS_SESSION_BUS_ADDRESS: bus.environment.DBUS_SESSION_BUS_ADDRESS,
          PATH: `${join(home, 'bin')}:${process.env.PATH}`,
          ...desktop?.environment,
        },
        home,
        desktop?.user,
      );
      closing.push(() => program.kill());
      /** Waits for the next address that the program opens in the user's browser. */
      async function addressOpened() {
        const address = await program.until(
          async () => existsSync(opened) && readFileSync(opened, 'utf8').trim().split('\n').at(-1),
        );
        rmSync(opened);
        return String(address);
      }
      /** Starts a recording of the whole screen, which is the dialog's default. */
      async function askForRecording({ forAi = false } = {}) {
        await program.until(() => program.evaluate('!!document.querySelector(".record")'));
        await program.evaluate('document.querySelector(".record").click()');
        await program.until(() => program.evaluate('!!document.querySelector(".source-tile.on")'));
        if (forAi)
          await program.evaluate(`document.querySelector('[aria-label="Record for AI"] button:last-of-type').click()`);
        await program.click('Start recording');
      }
      /**
       * Waits until a control is visible on the screen. A page can be complete while its window is still empty or
       * hidden.
       */
      async function sees(text: string, view = 'main') {
        const isSeen = async () => {
          const place = await program.placeOf(text, view);
          return place && display.isDrawnAt(place);
        };
        await program.until(isSeen, 60_000, `a control "${text}" of the window "${view}", on the screen`);
      }
      /** Whether the main window has a title bar, with which it can be moved and closed. */
      async function hasTitleBar() {
        const place = '({ x: screenX, y: screenY - 16, width: outerWidth, height: 16 })';
        return display.isDrawnAt(await program.evaluate<Rectangle>(place));
      }
      async function recordingBegins() {
        await program.until(() => program.evaluate('!!document.querySelector(".console-line")', 'overlay'));
        // The X server can't see windows on a Wayland desktop.
        if (!desktop) await sees('Stop recording', 'overlay');
      }
      return {
        ...program,
        home,
        session: bus,
        videos: join(home, 'Videos'),
        addressOpened,
        sees,
        hasTitleBar,
        /** Fills in the sign-in page that the program has opened. */
        async signIn(email: string, password: string) {
          await page.goto(await addressOpened());
          await page.getByLabel('Email').fill(email);
          await page.getByLabel('Password').fill(password);
          await page.getByRole('button', { name: 'Sign in' }).click();
          await page.getByRole('heading', { name: "You're signed in" }).waitFor();
        },
        askForRecording,
        recordingBegins,
        async startRecording(options?: { forAi?: boolean }) {
          await askForRecording(options);
          await recordingBegins();
        },
        /**
         * Clicks "Draw" and waits until the mouse draws. The page shows its pen before its window receives the mouse.
         */
        async takePen(moveMouse: () => Promise<unknown>) {
          await program.click('Draw', 'overlay');
          await program.until(() => program.evaluate('!!document.querySelector(".takes-pen")', 'overlay'));
          await program.evaluate(
            'addEventListener("pointermove", () => { isMoved = true; }), isMoved = false',
            'overlay',
          );
          await program.until(async () => {
            await moveMouse();
            return program.evaluate('isMoved', 'overlay');
          });
        },
        /**
         * Copies what the window plays, because library files are encrypted. Retries if the file is being replaced, as
         * every capture is by its MP4.
         */
        async copyOf(id: string, kind: 'video' | 'export') {
          const bytes = await program.until(() =>
            program.evaluate<string>(`(async () => {
              const address = await murri.playbackUrl('${id}', '${kind}');
              const answer = await fetch(address.replace('murri://media/', '/media'));
              if (!answer.ok) throw new Error(address + ': ' + answer.status);
              const bytes = new Uint8Array(await answer.arrayBuffer());
              return Array.from(bytes, (byte) => String.fromCharCode(byte)).join('');
            })()`),
          );
          const file = join(home, `${kind}.mp4`);
          writeFileSync(file, Buffer.from(bytes, 'latin1'));
          return file;
        },
        /** Types into the field with this label. */
        type: (label: string, text: string) =>
          program.evaluate(`(() => {
            const field = [...document.querySelectorAll('.field')].find((one) => one.innerText.includes(${JSON.stringify(label)}));
            field.querySelector('input').select();
            document.execCommand('insertText', false, ${JSON.stringify(text)});
          })()`),
      };
    },

    async close() {
      for (const close of closing.reverse()) await close();
      await browser.close();
      await services.close();
      display.close();
      // The browser of a killed program ends by itself, but writes to its profile until then.
      await removeFolder(folder);
    },
  };
}
