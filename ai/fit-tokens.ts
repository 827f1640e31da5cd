/** Shortens a text from its end until it has at most this many tokens. */
export async function fitTokens(
  text: string,
  most: number,
  countTokens: (text: string) => Promise<number>,
): Promise<string> {
  let fitting = text;
  for (let tokens = await countTokens(fitting); tokens > most && fitting; tokens = await countTokens(fitting)) {
    // Cuts off a little more than the calculated share, because tokens aren't spread evenly.
    fitting = fitting.slice(0, Math.floor((fitting.length * Math.max(0, most) * 0.95) / tokens));
  }
  return fitting;
}
