/*
 * Offers calls, signals, watched names and served objects over one connection. What callers
 * register is kept outside the connection; `open` creates a `Link` when needed, then sends the
 * match rules and owner queries again. A call waits under its serial until an answer, an error,
 * its time limit or the end of the socket settles it. Incoming messages pass through `hear`, which
 * leads answers to the waiting call, signals to `deliver` and calls to `answer`.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { codeOf, userError } from '../../../core/user-error';
import type { Unsubscribe } from '../../index';
import { type BusMessage, encodeMessage, joinBus, typesOf, Variant } from './bus-wire';

const CALL = 1;
const ANSWER = 2;
const FAILURE = 3;
const SIGNAL = 4;
/**
 * A bit in the flags of a call. The caller then expects neither a result nor an error.
 */
const NO_ANSWER_WANTED = 1;

const CONNECT_TIMEOUT_MS = 5_000;
const ANSWER_TIMEOUT_MS = 5_000;
/**
 * The wait doubles after each failure: 1, 2, 4, 8, 16, 32 and then 60 seconds. A working
 * connection sets it back to the first value.
 */
const FIRST_RETRY_MS = 1_000;
const LAST_RETRY_MS = 60_000;

type BusCall = {
  to: string;
  path: string;
  interface: string;
  member: string;
  signature?: string;
  body?: unknown[];
  /** Null means no time limit, for questions that the user answers. */
  timeoutMs?: number | null;
};

type BusSignal = { path: string; interface: string; member: string; body: unknown[] };

type SignalMatch = {
  from?: string;
  path?: string;
  interface: string;
  member: string;
  /** Only matches signals whose first value is this text. */
  first?: string;
};

type Answer = unknown[] | undefined;
/**
 * `takes` and `gives` are signatures. `run` returns one array element for each type in `gives`,
 * and undefined counts as an empty array.
 */
type BusMethod = { takes?: string; gives?: string; run: (...values: never[]) => Answer | Promise<Answer> };

export type BusInterface = {
  methods?: Record<string, BusMethod>;
  properties?: Record<string, { type: string; read: () => unknown }>;
  signals?: Record<string, string>;
};

type BusObject = {
  emit(interfaceName: string, signal: string, ...body: unknown[]): void;
  remove(): void;
};

/**
 * One connection to a D-Bus bus, shared by everything that needs it. It opens at the first use, and reconnects by
 * itself if the bus goes away. Subscriptions, watched names and served objects survive that. Without a bus, every call
 * fails and nothing else happens.
 */
export type Bus = {
  /** Resolves to the values of the answer, with variants unwrapped. */
  call(call: BusCall): Promise<unknown[]>;
  on(match: SignalMatch, listener: (signal: BusSignal) => void): Unsubscribe;
  /** Calls `changed` with the owner of a name, now and after each change. Null without an owner or a bus. */
  watchName(name: string, changed: (owner: string | null) => void): Unsubscribe;
  serve(path: string, interfaces: Record<string, BusInterface>): BusObject;
  close(): void;
};

/** The socket of the session bus, in the form that Node expects; null if this session has none. */
export function sessionBusSocket(environment: NodeJS.ProcessEnv = process.env): string | null {
  const stated = socketOf(environment.DBUS_SESSION_BUS_ADDRESS);
  if (stated) return stated;
  const usual = environment.XDG_RUNTIME_DIR ? join(environment.XDG_RUNTIME_DIR, 'bus') : null;
  // The usual path is only a guess, so it counts only if something exists there. An address from
  // the environment is used without that check.
  return usual && existsSync(usual) ? usual : null;
}

export function systemBusSocket(environment: NodeJS.ProcessEnv = process.env): string {
  return socketOf(environment.DBUS_SYSTEM_BUS_ADDRESS) ?? '/run/dbus/system_bus_socket';
}

function socketOf(address = ''): string | null {
  // Finds the first `unix` entry with a `path` or `abstract` key in a list separated by
  // semicolons. Values are decoded only after the split, so an encoded comma or semicolon does not
  // cut them short.
  const found = /(?:^|;)unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address);
  if (!found?.[2]) return null;
  // Node marks an abstract socket, which has no file, with a leading null character.
  return (found[1] === 'abstract' ? '\0' : '') + decodeURIComponent(found[2]);
}

/** Wraps a value that the bus expects as a variant. */
export const variant = (type: string, value: unknown) => new Variant(type, value);

/**
 * One live connection. After its socket has closed it is not used again; `open` makes a new one.
 */
type Link = {
  usable(): boolean;
  ask(call: BusCall): Promise<unknown[]>;
  send(message: Partial<BusMessage>): void;
  end(): void;
};

export function createBus(socket: string | null): Bus {
  // Set only while a connection is ready for use, that is, after the bus has answered `Hello` and
  // until the socket closes.
  let link: Link | null = null;
  let opening: Promise<Link | null> | null = null;
  let closed = false;
  let retryMs = FIRST_RETRY_MS;
  let retry: NodeJS.Timeout | undefined;
  const subscriptions = new Set<{
    rule: string;
    matches: (signal: BusSignal) => boolean;
    listener: (signal: BusSignal) => void;
  }>();
  const watched = new Set<{ name: string; changed: (owner: string | null) => void }>();
  const objects = new Map<string, Record<string, BusInterface>>();

  const gone = () => userError('BUS_UNAVAILABLE', 'The desktop does not answer.');

  function tryAgainLater() {
    // With nothing registered there is no reason to reconnect in the background, since the next
    // call opens a connection anyway. A retry that is already planned is not doubled.
    if (closed || retry || !socket || !(subscriptions.size || watched.size || objects.size)) return;
    retry = setTimeout(() => {
      retry = undefined;
      void open();
    }, retryMs);
    // A pending retry alone must not keep the program running.
    retry.unref();
    retryMs = Math.min(retryMs * 2, LAST_RETRY_MS);
  }

  function open(): Promise<Link | null> {
    if (link) return Promise.resolve(link);
    if (closed || !socket) return Promise.resolve(null);
    // Callers that arrive while the connection is opening share this promise, so they do not open
    // a second one.
    opening ??= connect(socket).then((opened) => {
      opening = null;
      // `close` cannot end a connection that is still opening, because `link` is not set yet. It
      // is ended here instead.
      if (closed) opened?.end();
      // The socket may have closed just after `Hello`. Its close handler does not retry then, as
      // this was not yet the shared link.
      if (!opened?.usable()) {
        tryAgainLater();
        return null;
      }
      // Must be set before the loops below, because `changeMatch` and `tellOwner` send through
      // `link`.
      link = opened;
      retryMs = FIRST_RETRY_MS;
      // The bus knows no rules from the earlier connection. They go out before the owner queries,
      // so a change of owner in between is still noticed.
      for (const { rule } of subscriptions) changeMatch('AddMatch', rule);
      for (const watch of watched) void tellOwner(watch);
      return opened;
    });
    return opening;
  }

  function connect(path: string): Promise<Link | null> {
    return new Promise((resolve) => {
      const waiting = new Map<number, { resolve: (body: unknown[]) => void; reject: (error: Error) => void }>();
      let serial = 0;

      const write = (message: Partial<BusMessage>) => {
        // The serial rises only once encoding has worked, so a message that cannot be encoded uses
        // up no number.
        const bytes = encodeMessage({ serial: serial + 1, ...message });
        serial += 1;
        socket.write(bytes);
      };

      const socket = joinBus(path, {
        // `Hello` must be the first message on a connection, and others are refused before it. If
        // it fails, the socket is destroyed, and the close handler resolves to null.
        greeted: () =>
          own.ask({ ...BUS_DAEMON, member: 'Hello' }).then(() => {
            clearTimeout(limit);
            resolve(own);
          }, own.end),
        message: hear,
      });

      const own: Link = {
        usable: () => socket.writable,
        send: (message) => {
          try {
            write(message);
          } catch (error) {
            // Unlike in `ask`, no promise could carry the error here, so it is logged and the
            // connection stays open.
            console.warn('tavlo: D-Bus message', error);
          }
        },
        ask: ({ to, timeoutMs = ANSWER_TIMEOUT_MS, ...call }) =>
          new Promise((answered, failed) => {
            if (!own.usable()) return failed(gone());
            // The number that `write` is about to use. Nothing may be sent between this line and
            // that call, or the answer would be matched to the wrong request.
            const asked = serial + 1;
            let limit: NodeJS.Timeout | undefined;
            // Removes the entry as well as the timer, so an answer that arrives after the time
            // limit finds nothing and is ignored.
            function end() {
              clearTimeout(limit);
              waiting.delete(asked);
            }
            function reject(error: unknown) {
              end();
              failed(error);
            }
            function resolve(body: unknown[]) {
              end();
              answered(body);
            }
            waiting.set(asked, { resolve, reject });
            if (timeoutMs !== null) limit = setTimeout(() => reject(gone()), timeoutMs);
            try {
              write({ type: CALL, destination: to, ...call });
            } catch (error) {
              reject(error);
            }
          }),
        end: () => socket.destroy(),
      };

      // One limit covers connecting, the login and `Hello` together.
      const limit = setTimeout(own.end, CONNECT_TIMEOUT_MS);
      // Without a listener, Node would throw the error and end the program. The cleanup happens in
      // the close handler.
      socket.on('error', own.end);
      socket.on('close', () => {
        clearTimeout(limit);
        // Calls fail at once instead of at their time limit. Those without a limit would otherwise
        // stay pending.
        for (const { reject } of [...waiting.values()]) reject(gone());
        // Has no effect if the promise has already resolved to this link.
        resolve(null);
        if (link !== own) return;
        link = null;
        if (closed) return;
        // Runs after `link` is cleared, so a watcher that makes a call here opens a new connection
        // instead of using the closed one.
        for (const { changed } of [...watched]) guarded(() => changed(null));
        tryAgainLater();
      });

      function hear(message: BusMessage) {
        if (message.type === ANSWER) waiting.get(message.replySerial)?.resolve(message.body);
        else if (message.type === FAILURE) {
          const text = `${message.errorName}: ${message.body[0] ?? ''}`;
          // The D-Bus error name becomes the `code`, so callers can tell errors apart without
          // reading the text.
          waiting.get(message.replySerial)?.reject(Object.assign(new Error(text), { code: message.errorName }));
        } else if (message.type === SIGNAL) {
          // An answer and the signals after it can arrive in one read. The code that awaits the answer must run first.
          // Otherwise it would miss a signal about the very thing that it has just created.
          setImmediate(deliver, message);
        } else if (message.type === CALL) void answer(own, message);
      }
    });
  }

  function deliver(signal: BusSignal) {
    // Goes through a copy, so a listener added during delivery does not get the signal that led to
    // it.
    for (const { matches, listener } of [...subscriptions]) {
      if (matches(signal)) guarded(() => listener(signal));
    }
  }

  async function answer(to: Link, call: BusMessage) {
    const reply = { destination: call.sender, replySerial: call.serial };
    const wanted = !(call.flags & NO_ANSWER_WANTED);
    try {
      // Inside the `try`, because a missing object or method throws here, while an asynchronous
      // method fails at the `await` below.
      const { gives, body } = bodyOf(call);
      const values = (await body) ?? [];
      if (wanted) to.send({ ...reply, type: ANSWER, signature: gives, body: values });
    } catch (error) {
      const code = codeOf(error);
      // A code with a dot is taken as a D-Bus error name and sent as it is. Any other error is
      // logged and sent under the general name `Failed`.
      const expected = code?.includes('.');
      const errorName = expected ? code : `${ERRORS}Failed`;
      if (!expected) console.error('tavlo: D-Bus method', call.member, error);
      if (wanted) to.send({ ...reply, type: FAILURE, errorName, signature: 's', body: [(error as Error).message] });
    }
  }

  function bodyOf({ path, interface: interfaceName, member, body }: BusMessage): {
    gives: string;
    body: ReturnType<BusMethod['run']>;
  } {
    const served = objects.get(path);
    // Comes before the check for a served object, so a ping to any path gets an answer.
    if (interfaceName === 'org.freedesktop.DBus.Peer') return { gives: '', body: [] };
    if (interfaceName === 'org.freedesktop.DBus.Introspectable') {
      // Also works for paths that serve nothing themselves, so that a program can find its way
      // down to `/a/b` from `/a`.
      return { gives: 's', body: [describe(served ?? {}, path, [...objects.keys()])] };
    }
    if (!served) throw unknown('UnknownObject', path);
    if (interfaceName === 'org.freedesktop.DBus.Properties') {
      // For an unknown interface, `GetAll` gives an empty dictionary, while `Get` fails with
      // `UnknownProperty`.
      const properties = served[String(body[0])]?.properties ?? {};
      if (member === 'Get') return { gives: 'v', body: [readProperty(properties, String(body[1]))] };
      if (member === 'GetAll') {
        const all = Object.keys(properties).map((name) => [name, readProperty(properties, name)]);
        return { gives: 'a{sv}', body: [Object.fromEntries(all)] };
      }
    }
    // Other members of the `Properties` interface, such as `Set`, also end up here and fail with
    // `UnknownMethod` unless the object serves them.
    const method = served[interfaceName]?.methods?.[member];
    if (!method) throw unknown('UnknownMethod', member);
    return { gives: method.gives ?? '', body: method.run(...(body as never[])) };
  }

  function changeMatch(member: 'AddMatch' | 'RemoveMatch', rule: string) {
    // Without a link there is nothing to send: `open` adds all current rules later, and the bus
    // forgets those of a closed connection.
    link?.ask({ ...BUS_DAEMON, member, signature: 's', body: [rule] }).catch(() => {});
  }

  function on(
    { from, path, interface: interfaceName, member, first }: SignalMatch,
    listener: (signal: BusSignal) => void,
  ): Unsubscribe {
    // The keys are those of a D-Bus match rule, and parts without a value are left out. Watching
    // `org.example.Player` ends the rule with
    // `member='NameOwnerChanged',arg0='org.example.Player'`.
    const parts = { type: 'signal', sender: from, path, interface: interfaceName, member, arg0: first };
    const subscription = {
      rule: Object.entries(parts)
        .flatMap(([key, value]) => (value ? [`${key}='${value}'`] : []))
        .join(','),
      // The check is needed although the bus filters too: all subscriptions share one connection,
      // so signals for the others arrive here as well.
      matches: (signal: BusSignal) =>
        signal.interface === interfaceName &&
        signal.member === member &&
        (!path || signal.path === path) &&
        (first === undefined || signal.body[0] === first),
      listener,
    };
    subscriptions.add(subscription);
    if (link) changeMatch('AddMatch', subscription.rule);
    else void open();
    return () => {
      // `delete` is true only the first time, so unsubscribing twice does not remove an equal rule
      // that another subscription still needs.
      if (subscriptions.delete(subscription)) changeMatch('RemoveMatch', subscription.rule);
    };
  }

  async function tellOwner(watch: { name: string; changed: (owner: string | null) => void }) {
    // The bus answers with an error if nobody owns the name, and that becomes null as well.
    const owner = await link
      ?.ask({ ...BUS_DAEMON, member: 'GetNameOwner', signature: 's', body: [watch.name] })
      .catch(() => null);
    // The watcher may have been removed while the answer was on its way.
    if (watched.has(watch)) guarded(() => watch.changed((owner?.[0] as string) ?? null));
  }

  return {
    async call(call) {
      const opened = await open();
      if (!opened) throw gone();
      return opened.ask(call);
    },

    on,

    watchName(name, changed) {
      const watch = { name, changed };
      // The signal carries the name, the old owner and the new owner. An empty new owner means
      // that the name is free, and becomes null.
      const unsubscribe = on({ ...OWNERS, first: name }, ({ body }) => changed((body[2] as string) || null));
      watched.add(watch);
      // If the connection is only just opening, it notifies all watchers by itself.
      if (link) void tellOwner(watch);
      return () => {
        watched.delete(watch);
        unsubscribe();
      };
    },

    serve(path, interfaces) {
      // A path holds one object, so serving it again replaces the earlier interfaces.
      objects.set(path, interfaces);
      void open();
      return {
        emit: (interfaceName, member, ...body) => {
          // The signature comes from the `signals` of the interface, so a signal with values must
          // be listed there. Without a connection the signal is dropped and not sent later.
          const signature = interfaces[interfaceName]?.signals?.[member] ?? '';
          link?.send({ type: SIGNAL, path, interface: interfaceName, member, signature, body });
        },
        remove: () => {
          objects.delete(path);
        },
      };
    },

    close() {
      // Set first, so that the close handler neither plans a retry nor tells watchers that the
      // owner is gone. Calls still waiting are rejected.
      closed = true;
      clearTimeout(retry);
      link?.end();
    },
  };
}

export const BUS_DAEMON = {
  to: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};
const ERRORS = 'org.freedesktop.DBus.Error.';
const OWNERS = { from: BUS_DAEMON.to, interface: BUS_DAEMON.interface, member: 'NameOwnerChanged' };

/**
 * The code contains dots, so `answer` passes it to the caller as a D-Bus error name.
 */
const unknown = (kind: string, name: string) =>
  Object.assign(new Error(`There is no ${name} here.`), { code: ERRORS + kind });

function readProperty(properties: NonNullable<BusInterface['properties']>, name: string): Variant {
  const property = properties[name];
  if (!property) throw unknown('UnknownProperty', name);
  return variant(property.type, property.read());
}

/** Logs the error of a listener, which would otherwise end the connection. */
function guarded(run: () => void) {
  try {
    run();
  } catch (error) {
    console.error('tavlo: D-Bus listener', error);
  }
}

/** Describes a served object in D-Bus's own format. Some panels refuse to use an object without that. */
function describe(served: Record<string, BusInterface>, path: string, paths: string[]): string {
  // Methods give a direction for each argument. Signals pass none, and the attribute is left out.
  const values = (signature = '', direction = '') =>
    typesOf(signature)
      .map((type) => `<arg type="${type}"${direction && ` direction="${direction}"`}/>`)
      .join('');
  const interfaces = Object.entries(served).map(([name, { methods = {}, properties = {}, signals = {} }]) => {
    const members = [
      ...Object.entries(methods).map(
        ([method, { takes, gives }]) =>
          `<method name="${method}">${values(takes, 'in')}${values(gives, 'out')}</method>`,
      ),
      ...Object.entries(properties).map(
        ([property, { type }]) => `<property name="${property}" type="${type}" access="read"/>`,
      ),
      ...Object.entries(signals).map(([signal, type]) => `<signal name="${signal}">${values(type, '')}</signal>`),
    ];
    return `<interface name="${name}">${members.join('')}</interface>`;
  });
  // The slash at the end keeps `/ab` from counting as a child of `/a`. The root already ends in
  // one.
  const below = path === '/' ? '/' : `${path}/`;
  // Only the next step of each path counts, and only once: from `/a`, the paths `/a/b/c`, `/a/b/d`
  // and `/a/e` give `b` and `e`.
  const children = new Set(
    paths.flatMap((one) => (one.startsWith(below) ? [one.slice(below.length).split('/')[0]] : [])),
  );
  return `<node>${interfaces.join('')}${[...children].map((name) => `<node name="${name}"/>`).join('')}</node>`;
}
