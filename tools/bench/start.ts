import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createXLink, reply } from '../../platform/linux/x11/x-link';
import { openBareWindow, writeStaticPage } from './bare-window';
import { type Extent, type Figure, measureAlternately, timed } from './measure';
import { openProgram } from './running-program';

const PIXELS = 2;
/** A page with text has many shades, an empty window only one or two. */
const SHADES_OF_TEXT = 12;

/** Measures the time from the launch until the main window shows its page, for a user who is signed in. */
export async function measureStart({ brief }: Extent): Promise<Figure[]> {
  const running = await openProgram({ keyring: true });
  await running.quit();
  const link = createXLink(running.display.name);

  /** Whether there is text in the middle of the screen. */
  async function hasText(): Promise<boolean> {
    const screen = await link.open();
    if (!screen) throw new Error('The display is gone.');
    const root = screen.screen[0]?.root ?? 0;
    const { data } = await reply<{ data: Buffer }>((answered) =>
      screen.client.GetImage(PIXELS, root, 200, 100, 880, 500, 0xffff_ffff, answered),
    );
    const shades = new Set<number>();
    for (let at = 0; at + 4 <= data.length && shades.size < SHADES_OF_TEXT; at += 4) shades.add(data.readUInt32LE(at));
    return shades.size >= SHADES_OF_TEXT;
  }
  async function untilText(expected: boolean) {
    for (const end = Date.now() + 60_000; (await hasText()) !== expected; await wait(5)) {
      if (Date.now() > end) throw new Error(expected ? 'No window has drawn its page.' : 'A window is still there.');
    }
  }

  const page = writeStaticPage(running.folder);
  try {
    const times = await measureAlternately(
      brief ? 2 : 9,
      async () => {
        await untilText(false);
        const time = await timed(() => {
          running.start();
          return untilText(true);
        });
        await running.quit();
        return time;
      },
      async () => {
        await untilText(false);
        let window: ReturnType<typeof openBareWindow> | undefined;
        const time = await timed(() => {
          window = openBareWindow(page, join(running.folder, 'bare'));
          return untilText(true);
        });
        await window?.close();
        return time;
      },
    );
    return [{ name: 'From the launch to a drawn main window (bare browser)', ...times, unit: 'ms', aim: '≤ 1.2' }];
  } finally {
    link.close();
    await running.close();
  }
}
