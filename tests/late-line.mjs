/**
 * Loaded into the program if the environment variable `LATE` contains a number (see `tests/program.ts`). Delays what
 * the program sends to its windows by up to 1.5 seconds. The number determines which messages are late, so that a
 * failure can be reproduced.
 *
 * Answers that had to wait for something outside the program can be overtaken by later messages, as happens when that
 * is slow. Everything else keeps its order, as on the real connection: events, and answers that are made from memory.
 */
import { createHash } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { WebSocket } from 'ws';

const LONGEST_MS = 1_500;

const times = new Map();
/**
 * Delays half of all messages. The delay only depends on the number, the channel, and how often the channel was used.
 */
function delayMs(channel) {
  const time = (times.get(channel) ?? 0) + 1;
  times.set(channel, time);
  const share = createHash('md5').update(`${process.env.LATE} ${channel} ${time}`).digest().readUInt16BE() / 2 ** 16;
  return Math.max(0, share * 2 - 1) * LONGEST_MS;
}

/**
 * The beginning of a frame (see `platform/pages/page-frames.ts`). If a frame contains bytes, the length of its JSON
 * comes first.
 */
const FRAME = /^.{0,4}\[\{"kind":"\w+"(?:,"id":(\d+))?(?:,"channel":"([^"]+)")?/s;
const read = (data) => FRAME.exec(Buffer.from(data.slice(0, 200)).toString('latin1'));

const lines = new WeakMap();
function lineOf(socket) {
  if (!lines.has(socket)) lines.set(socket, { asked: new Map() });
  return lines.get(socket);
}

const { emit, send } = WebSocket.prototype;
WebSocket.prototype.emit = function (event, ...values) {
  const [, id, channel = 'wish'] = (event === 'message' && read(values[0])) || [];
  if (id) {
    const question = { channel, isFresh: true };
    lineOf(this).asked.set(id, question);
    setImmediate(() => {
      question.isFresh = false;
    });
  }
  return emit.call(this, event, ...values);
};
WebSocket.prototype.send = function (data, ...others) {
  const frame = read(data);
  if (!frame) return send.call(this, data, ...others);
  const [, id, channel] = frame;
  const line = lineOf(this);
  const question = line.asked.get(id);
  // Set only once, so that all parts of a long list keep their order.
  if (question) question.order ??= question.isFresh ? line : {};
  const order = question?.order ?? line;
  order.inTurn = Promise.all([order.inTurn, wait(delayMs(channel ?? question?.channel))]).then(() =>
    send.call(this, data, ...others),
  );
};
