/** After a sleep, the network is there some seconds later than the program. */
const LOOKED_FOR_EVERY_MS = 10_000;

/** Calls `goOn` each time that there is a connection again. */
export function whenBackOnline(isOnline: () => boolean, goOn: () => unknown) {
  let wasOnline = isOnline();
  const look = () => {
    const isOnlineNow = isOnline();
    if (isOnlineNow && !wasOnline) goOn();
    wasOnline = isOnlineNow;
  };
  setInterval(look, LOOKED_FOR_EVERY_MS).unref();
}
