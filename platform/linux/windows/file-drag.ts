import { pathToFileURL } from 'node:url';
import type { XClient, XEvent } from 'x11';
import { reply, type XLink } from '../x11/x-link';
import { ATOM, atomsFor, readProperty, readUint32List } from '../x11/x-properties';

const PROTOCOL = 5;
const FIRST_BUTTON = 0x100;
const STEP_MS = 16;
const TAKES_WITHIN_MS = 10_000;

const ATOMS = [
  'XdndActionCopy',
  'XdndAware',
  'XdndDrop',
  'XdndEnter',
  'XdndFinished',
  'XdndLeave',
  'XdndPosition',
  'XdndSelection',
  'XdndStatus',
  'TARGETS',
  'text/uri-list',
] as const;

type Target = { window: number; version: number; accepts: boolean; asked: boolean };

/**
 * Drags files out of the program, as a file manager does. The pointer is watched and not grabbed, because the browser
 * holds it since the press that began the drag.
 */
export function createFileDrag(link: XLink) {
  return async (paths: string[]): Promise<boolean> => {
    const display = await link.open();
    if (!display || paths.length === 0) return false;
    const X: XClient = display.client;
    const root = display.screen[0]?.root ?? 0;
    const atoms = await atomsFor(X, ATOMS);
    const list = Buffer.from(paths.map((path) => `${pathToFileURL(path).href}\r\n`).join(''));

    const source = X.AllocID();
    X.CreateWindow(source, root, -1, -1, 1, 1, 0, 0, 0, 0, { overrideRedirect: true });
    X.SetSelectionOwner(source, atoms.XdndSelection, 0);
    let over = null as Target | null;
    let finished = (_taken: boolean) => {};
    const taken = new Promise<boolean>((resolve) => {
      finished = resolve;
    });

    const say = (to: Target, type: number, ...values: number[]) =>
      X.SendClientMessage(to.window, to.window, type, 32, [source, ...values], 0, () => true);

    function heard(event: XEvent) {
      if (event.name === 'ClientMessage' && event.wid === source) {
        if (event.message_type === atoms.XdndStatus && over) {
          over.accepts = ((event.data[1] ?? 0) & 1) === 1;
          over.asked = false;
        }
        if (event.message_type === atoms.XdndFinished) finished(true);
      }
      if (event.name === 'SelectionRequest' && event.owner === source) answer(event);
    }

    function answer({ requestor, selection, target, property: wanted, time }: XEvent) {
      let property = wanted || target;
      if (target === atoms.TARGETS) {
        X.ChangeProperty(0, requestor, property, ATOM, 32, [atoms.TARGETS, atoms['text/uri-list']], () => true);
      } else if (target === atoms['text/uri-list']) {
        X.ChangeProperty(0, requestor, property, target, 8, list, () => true);
      } else {
        property = 0; // no other format
      }
      const done = { name: 'SelectionNotify', time, requestor, selection, target, property };
      X.SendEvent(requestor, 0, 0, done, () => true);
    }

    /** Returns the outermost window under the pointer that accepts dropped files. */
    async function targetUnderPointer(): Promise<Target | null> {
      for (let window = root; ; ) {
        const { child } = await reply<{ child: number }>((answered) => X.QueryPointer(window, answered));
        if (!child) return null;
        const [version] = readUint32List(await readProperty(X, child, atoms.XdndAware));
        if (version) return { window: child, version: Math.min(PROTOCOL, version), accepts: false, asked: false };
        window = child;
      }
    }

    /** Offers the files to each window under the pointer until the button is released. */
    async function followPointer() {
      for (;;) {
        const { rootX, rootY, keyMask } = await reply<{ rootX: number; rootY: number; keyMask: number }>((answered) =>
          X.QueryPointer(root, answered),
        );
        if (!(keyMask & FIRST_BUTTON)) return;
        const now = await targetUnderPointer().catch(() => null);
        if (now?.window !== over?.window) {
          if (over) say(over, atoms.XdndLeave, 0);
          over = now;
          if (over) say(over, atoms.XdndEnter, over.version << 24, atoms['text/uri-list'], 0, 0);
        }
        if (over && !over.asked) {
          over.asked = true;
          say(over, atoms.XdndPosition, 0, (rootX << 16) | rootY, 0, atoms.XdndActionCopy);
        }
        await new Promise((resolve) => setTimeout(resolve, STEP_MS));
      }
    }

    X.on('event', heard);
    try {
      await followPointer();
      if (!over?.accepts) {
        if (over) say(over, atoms.XdndLeave, 0);
        return false;
      }
      say(over, atoms.XdndDrop, 0, 0);
      const late = setTimeout(() => finished(false), TAKES_WITHIN_MS);
      const result = await taken;
      clearTimeout(late);
      return result;
    } finally {
      X.off('event', heard);
      X.DestroyWindow(source);
    }
  };
}
