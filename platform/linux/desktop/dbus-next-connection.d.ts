// The bare connection under the package's message bus: it only frames messages, which is all that `bus.ts` wants. The
// package as a whole also loads a reader and writer of XML, which would cost every start some time.
declare module 'dbus-next/lib/message-type' {
  export { Message } from 'dbus-next';
}
declare module 'dbus-next/lib/variant' {
  export { Variant } from 'dbus-next';
}
declare module 'dbus-next/lib/connection' {
  import type { EventEmitter } from 'node:events';
  import type { Socket } from 'node:net';

  export type BusMessage = {
    type: number;
    serial: number;
    path: string;
    interface: string;
    member: string;
    sender: string;
    replySerial: number;
    errorName: string;
    signature: string;
    body: unknown[];
    flags: number;
  };

  interface Connection extends EventEmitter {
    stream: Socket;
    /** Throws when the stream has closed or the body does not fit its signature. */
    message(message: object): void;
  }

  export default function createConnection(options: { busAddress: string }): Connection;
}
