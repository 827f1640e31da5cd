import { accountChangedError } from '../account/library-context';
import { explainedDiskFailure } from '../core/disk-failure';
import type { Handler, MessageListeners, Push, RequestHandlers } from '../core/operation';
import type { PageTraffic, PlatformWindow } from '../platform';
import { type Operations, operations } from './operations';

type AnyHandler = Handler<PlatformWindow, unknown[], unknown>;

export type BridgeHandlers = RequestHandlers<Operations, PlatformWindow>;
type BridgeListeners = MessageListeners<Operations, PlatformWindow>;

const call = (handler: AnyHandler, caller: PlatformWindow, values: unknown[]) =>
  typeof handler === 'function' ? handler(...values) : handler.fromWindow(caller, ...values);

/** The main process's side of the bridge: handles the requests and messages of windows, and sends events to them. */
export function createBridge({ log = console.error }: { log?: (text: string, error: unknown) => void } = {}) {
  const handlers = new Map<string, AnyHandler>();
  const forAnyone = new Set<string>();
  const listeners = new Map<string, Set<AnyHandler>>();
  let hooks = { boundAccountId: () => '' };

  const bridge = {
    configure(given: typeof hooks) {
      hooks = given;
    },

    /** Each request has exactly one handler: a second one for the same name is a mistake in the program. */
    handle(given: BridgeHandlers) {
      for (const [name, handler] of Object.entries(given)) {
        bridge.handleChannel(operations[name as keyof Operations].channel, handler as AnyHandler);
      }
    },

    /**
     * For requests about the whole computer or about who uses it. Their answers are still right if the account has
     * changed meanwhile.
     */
    handleForAnyone(given: BridgeHandlers) {
      bridge.handle(given);
      for (const name of Object.keys(given)) forAnyone.add(operations[name as keyof Operations].channel);
    },

    /** Call this when all handlers are there. Otherwise, a missing one would only be noticed when a window needs it. */
    requireAllHandlers() {
      const all = Object.entries(operations).filter(([, { kind }]) => kind === 'request');
      const missing = all.filter(([, { channel }]) => !handlers.has(channel)).map(([name]) => name);
      if (missing.length) throw new Error(`These requests have no handler: ${missing.join(', ')}.`);
    },

    /** For the few channels that windows have no method for. They help to debug the main process. */
    handleChannel(channel: string, handler: AnyHandler) {
      if (handlers.has(channel)) throw new Error(`The bridge request "${channel}" has a handler already.`);
      handlers.set(channel, handler);
    },

    listen(given: BridgeListeners) {
      for (const [name, listener] of Object.entries(given)) {
        bridge.listenChannel(operations[name as keyof Operations].channel, listener as AnyHandler);
      }
    },

    listenChannel(channel: string, listener: AnyHandler) {
      const heard = listeners.get(channel) ?? new Set();
      listeners.set(channel, heard.add(listener));
      return () => {
        heard.delete(listener);
      };
    },

    push: ((window, name, ...values) => {
      if (window && !window.isDestroyed()) window.send(operations[name].channel, values);
    }) as Push<Operations, PlatformWindow>,

    traffic: {
      async request(window, channel, values) {
        const handler = handlers.get(channel);
        if (!handler) throw new Error(`There is no bridge request "${channel}".`);
        const asker = hooks.boundAccountId();
        try {
          const answer = await call(handler, window, values);
          // The page would use the answer for the next user: show them the content, or change something of theirs.
          if (hooks.boundAccountId() !== asker && !forAnyone.has(channel)) throw accountChangedError();
          return answer;
        } catch (error) {
          throw explainedDiskFailure(error);
        }
      },
      message(window, channel, values) {
        for (const listener of listeners.get(channel) ?? []) {
          try {
            call(listener, window, values);
          } catch (error) {
            log(`tavlo: ${channel}`, error);
          }
        }
      },
    } satisfies PageTraffic,
  };
  return bridge;
}

export type Bridge = ReturnType<typeof createBridge>;
