import type { LocaleCode } from '../languages';
import { en, type TextKey, type Texts } from './en';

export { en, type TextKey, type Texts } from './en';

export type TextParameters = Record<string, string | number>;

/** The tables at hand: English from the start, the others once a window has asked for them. */
export const MESSAGES: { [code in LocaleCode]?: Partial<Texts> } = { en };

// A pattern instead of a list: a translation takes part as soon as its file is there, each in a chunk of its own.
const translations = import.meta.glob<Texts>(['./??.ts', '!./en.ts'], { import: 'default' });

export const hasTexts = (code: LocaleCode) => MESSAGES[code] !== undefined;

/** Never fails: a table that can't be had leaves the window in English. */
export async function loadTexts(code: LocaleCode) {
  if (hasTexts(code)) return;
  try {
    MESSAGES[code] = await translations[`./${code}.ts`]?.();
  } catch (error) {
    console.error(`The texts for ${code} could not be loaded.`, error);
  }
}

/** The text in that language, else in English, else the key itself. */
export function translate(code: LocaleCode, key: TextKey, parameters: TextParameters = {}) {
  let text: string = MESSAGES[code]?.[key] || en[key] || key;
  for (const [name, value] of Object.entries(parameters)) {
    // A function, as in a plain replacement text "$&" and the like would have a meaning of their own.
    text = text.replaceAll(`{${name}}`, () => String(value));
  }
  return text;
}
