/**
 * Loaded into the program if a test gives its computer a slow disk (see `tests/program.ts`). While the program starts,
 * it learns three seconds late what happens to windows on the screen. A program that waits for its disk is blocked for
 * that long, and meanwhile the window manager has already dealt with its windows.
 */
import net from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

const LATE_MS = 3_000;
const STARTS_FOR_SECONDS = 20;
/** Messages from the X server begin with 0 for an error, 1 for an answer, and higher numbers for events. */
const FIRST_EVENT = 2;

const { createConnection } = net;
net.createConnection = (path, ...others) => {
  const socket = createConnection(path, ...others);
  if (!String(path).includes('X11-unix')) return socket;
  const { emit } = socket;
  let inTurn = Promise.resolve();
  let waiting = 0;
  socket.emit = (event, ...values) => {
    const isNews = event === 'data' && values[0][0] >= FIRST_EVENT && process.uptime() < STARTS_FOR_SECONDS;
    if (!isNews && waiting === 0) return emit.call(socket, event, ...values);
    waiting += 1;
    inTurn = Promise.all([inTurn, isNews && wait(LATE_MS)]).then(() => {
      waiting -= 1;
      emit.call(socket, event, ...values);
    });
    return true;
  };
  return socket;
};
