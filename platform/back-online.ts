/** After a sleep, the network is back some seconds later than the program. */
const LOOKED_FOR_EVERY_MS = 10_000;

/** Calls `goOn` whenever the connection is back. */
export function whenBackOnline(isOnline: () => boolean, goOn: () => unknown) {
  let wasOnline = isOnline();
  const look = () => {
    const isOnlineNow = isOnline();
    if (isOnlineNow && !wasOnline) goOn();
    wasOnline = isOnlineNow;
  };
  setInterval(look, LOOKED_FOR_EVERY_MS).unref();
}
