/** A text cut from its end until it has so many tokens at most. */
export async function fitTokens(
  text: string,
  most: number,
  countTokens: (text: string) => Promise<number>,
): Promise<string> {
  let fitting = text;
  for (let tokens = await countTokens(fitting); tokens > most && fitting; tokens = await countTokens(fitting)) {
    // A little less than the share: tokens are not spread evenly.
    fitting = fitting.slice(0, Math.floor((fitting.length * Math.max(0, most) * 0.95) / tokens));
  }
  return fitting;
}
