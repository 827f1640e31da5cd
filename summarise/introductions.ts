/** "This is" and "it's" introduce somebody only when little but a name follows. */
const INTRODUCTION = /(?<!\w)(?:(?<self>i['’]?m|i am|my name is)|this is|it['’]?s)\s+(?=(?<said>[^.,;:!?…–—]+))/giu;
/** Of names only the first word may be written small. */
const NAME = /^\S+(?:\s+\p{Lu}\S*)*/u;
const AFTER_A_NAME = /^\s*(?:$|-|(?:here|speaking|from)\b)/i;

/**
 * The names with which people introduce themselves, as in "I'm Dana" or "It's Dana Levi from sales". "This is Omar's
 * report" and "it's Dana who sends it" are about somebody else.
 */
export function introductionsIn(speech: string): string[] {
  return [...speech.matchAll(INTRODUCTION)].flatMap(({ groups: { self, said = '' } = {} }) => {
    const [name = ''] = said.match(NAME) ?? [];
    const isOwn = self || AFTER_A_NAME.test(said.slice(name.length));
    return name && isOwn && !/['’]s$/i.test(name) ? [name] : [];
  });
}
