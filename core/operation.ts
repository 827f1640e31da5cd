/**
 * The types of the operations between windows and the main process. Each folder lists its own in `operations.ts`, and
 * `app/operations.ts` joins them.
 */

declare const argumentsOf: unique symbol;
declare const replyOf: unique symbol;

/** A window asks, the main process answers. `Sent` is what arrives there if `shape` converts the arguments. */
export type Request<Given extends unknown[], Reply, Sent extends unknown[] = Given> = {
  kind: 'request';
  channel: string;
  shape?: (...given: Given) => Sent;
  [argumentsOf]?: [Given, Sent];
  [replyOf]?: Reply;
};

/** A window tells the main process something and expects no answer. */
export type Message<Given extends unknown[], Sent extends unknown[] = Given> = {
  kind: 'message';
  channel: string;
  shape?: (...given: Given) => Sent;
  [argumentsOf]?: [Given, Sent];
};

/** The main process pushes `Pushed`; the window's callback receives `Received`. */
type Subscription<Pushed extends unknown[], Received extends unknown[] = Pushed> = {
  kind: 'subscription';
  channel: string;
  shape?: (...pushed: Pushed) => Received;
  [argumentsOf]?: [Pushed, Received];
};

export function request<Given extends unknown[], Reply, Sent extends unknown[] = Given>(
  channel: string,
  shape?: (...given: Given) => Sent,
): Request<Given, Reply, Sent> {
  return shape ? { kind: 'request', channel, shape } : { kind: 'request', channel };
}

export function message<Given extends unknown[], Sent extends unknown[] = Given>(
  channel: string,
  shape?: (...given: Given) => Sent,
): Message<Given, Sent> {
  return shape ? { kind: 'message', channel, shape } : { kind: 'message', channel };
}

export function subscription<Pushed extends unknown[], Received extends unknown[] = Pushed>(
  channel: string,
  shape?: (...pushed: Pushed) => Received,
): Subscription<Pushed, Received> {
  return shape ? { kind: 'subscription', channel, shape } : { kind: 'subscription', channel };
}

/** The methods that a window can call, derived from the table of operations. */
export type WindowSide<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends Request<infer Given, infer Reply, infer _Sent>
    ? (...given: Given) => Promise<Reply>
    : Table[Name] extends Message<infer Given, infer _Sent>
      ? (...given: Given) => void
      : Table[Name] extends Subscription<infer _Pushed, infer Received>
        ? (listener: (...received: Received) => void) => () => void
        : never;
};

type NamesOf<Table, Kind> = { [Name in keyof Table]: Table[Name] extends { kind: Kind } ? Name : never }[keyof Table];

type RequestName<Table> = NamesOf<Table, 'request'>;
type MessageName<Table> = NamesOf<Table, 'message'>;
type SubscriptionName<Table> = NamesOf<Table, 'subscription'>;

/**
 * Receives the arguments as sent. A handler that has to know which window sent them is given as `fromWindow`, and gets
 * the window as its first argument.
 */
export type Handler<Caller, Sent extends unknown[], Reply> =
  ((...sent: Sent) => Reply) | { fromWindow: (caller: Caller, ...sent: Sent) => Reply };

/** The handlers that a folder provides for some of the requests. */
export type RequestHandlers<Table, Caller = never> = {
  [Name in RequestName<Table>]?: Table[Name] extends Request<infer _Given, infer Reply, infer Sent>
    ? Handler<Caller, Sent, Reply | Promise<Reply>>
    : never;
};

export type MessageListeners<Table, Caller = never> = {
  [Name in MessageName<Table>]?: Table[Name] extends Message<infer _Given, infer Sent>
    ? Handler<Caller, Sent, void>
    : never;
};

type PushedValues<Table, Name extends SubscriptionName<Table>> =
  Table[Name] extends Subscription<infer Pushed, infer _Received> ? Pushed : never;

type PushEvent<Table, Window> = {
  [Name in SubscriptionName<Table>]: [
    window: Window | null | undefined,
    name: Name,
    ...values: PushedValues<Table, Name>,
  ];
}[SubscriptionName<Table>];

/** Sends an event to one window. If the window doesn't exist, the event is dropped. */
export type Push<Table, Window> = (...event: PushEvent<Table, Window>) => void;
