/**
 * Node reads the computer's time zone once, and a program that runs for weeks travels: files would be named, and days
 * begin, by the clock of another country. Whoever has set `TZ` stays with that.
 */
export function followTimeZone() {
  // It is read anew whenever this variable changes; so it is even when there was none.
  if (process.env.TZ === undefined) delete process.env.TZ;
}
