import type { PageTraffic, PlatformWindow, WindowOptions } from '../../index';
import type { MainFrame, PageFrame, WindowWish } from '../../pages/page-frames';

type Parts = {
  window: () => PlatformWindow;
  bridge: WindowOptions['bridge'];
  traffic: PageTraffic;
  grant: (wish: WindowWish) => unknown;
  log: (text: string, error: unknown) => void;
};

/** Passes on what a page sends: requests and messages to the program, wishes to its window. */
export function createPageTraffic({ window, bridge = 'none', traffic, grant, log }: Parts) {
  return (frame: PageFrame, answer: (frame: MainFrame) => void) => {
    if (frame.kind === 'message') {
      if (bridge !== 'none') traffic.message(window(), frame.channel, frame.values);
      return;
    }
    const { id } = frame;
    const reply = (value: unknown) => answer({ kind: 'reply', id, value });
    if (frame.kind === 'wish') {
      attempt(() => grant(frame.wish))
        .then(reply)
        .catch((error) => {
          log(`tavlo: window ${frame.wish.name}`, error);
          reply(null);
        });
    } else if (bridge === 'murri') {
      attempt(() => traffic.request(window(), frame.channel, frame.values))
        .then(reply)
        .catch((error) => answer({ kind: 'failure', id, message: messageOf(error) }));
    }
  };
}

/** Calls the function synchronously, so that requests start in the order in which the page made them. */
const attempt = (call: () => unknown) => new Promise((resolve) => resolve(call()));

const messageOf = (error: unknown) => (error instanceof Error ? `Error: ${error.message}` : String(error));
