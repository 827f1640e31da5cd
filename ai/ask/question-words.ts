import { ara, ces, deu, eng, fra, ita, pol, rus, spa, tur } from 'stopword';
import { searchKey } from '../../core/search-key';
import { terms } from './ask-meeting';

/** Words such as "the" and "der", in the languages of the interface that have spaces between words. */
const LISTS = { ar: ara, cs: ces, de: deu, en: eng, es: spa, fr: fra, it: ita, pl: pol, ru: rus, tr: tur };

/** In Chinese, also words such as "task" and "decide", which `terms` leaves out in English. */
const CHINESE = new RegExp(
  `什么时候 什么 怎么 哪些 谁 多少 我们 你们 他们 大家 我 你 他 她 的 了 吗 呢 今天 明天 本周 这周 下周 最近 上次 下次
  会议 会上 开会 待办 事项 任务 需要 答应 承诺 决定 讨论 说 提到 总结 一下 摘要`.replace(/\s+/g, '|'),
  'g',
);

let lists: { language: string; words: ReadonlySet<string> }[] = [];

/** Returns the words by language. They are prepared for the first question, and not while the program starts. */
function stopWords() {
  if (lists.length === 0) {
    lists = Object.entries(LISTS).map(([language, words]) => ({ language, words: new Set(words.map(searchKey)) }));
  }
  return lists;
}

/** "Meeting" in these languages. Many titles contain it, so it doesn't tell one meeting from another. */
const MEETING =
  /^(?:besprechung|termin(?:en?|s)?$|reunion|riunion|spotkani|schuz[kc]|porad|toplanti|встреч|совещани|(?:ال)?اجتماع)/;

export const wordsIn = (text: string): string[] => searchKey(text).match(/[\p{L}\p{N}]{2,}/gu) ?? [];

/**
 * Returns the languages whose stop words a question has most of, or none if that isn't clear. A single word may also be
 * a name: "Bo" is "because" in Polish.
 */
export function languagesOf(question: string): string[] {
  const words = [...new Set(wordsIn(question))];
  const counts = stopWords().map((list) => ({ ...list, count: words.filter((word) => list.words.has(word)).length }));
  const most = Math.max(...counts.map(({ count }) => count));
  const likely = counts.filter(({ count }) => count === most).map(({ language }) => language);
  return most > 1 || likely.join() === 'en' ? likely : [];
}

/** Whether a question may be in English. */
export const isEnglish = (question: string) => languagesOf(question).includes('en');

/** Returns the words with a capital letter, except for those at the beginning of a sentence. */
const capitalised = (text: string) =>
  text
    .split(/[.!?…¿¡]+/)
    .flatMap((sentence) => (sentence.match(/\p{L}+/gu) ?? []).slice(1))
    .filter((word) => /^\p{Lu}\p{L}/u.test(word));

/**
 * Returns the words that say what a question is about, in the form of `terms`. Names that are also common words, as in
 * "What does Will want?" and "Who is May?", keep their capital letter.
 */
export function subjectOf(question: string): string[] {
  // "Any news on bo" has as many Polish stop words as English ones, and "bo" is one of them.
  const languages = isEnglish(question) ? ['en'] : languagesOf(question);
  const isStopWord = (word: string, of = languages) =>
    stopWords().some(({ language, words }) => of.includes(language) && words.has(word));
  // In English, a reunion is a subject, and `terms` leaves out "meeting".
  const isMeeting = (word: string) => !isEnglish(question) && MEETING.test(word);
  const isSubject = (word: string) => !isMeeting(word) && !isStopWord(word);
  const names = capitalised(question).filter((name) => {
    const word = searchKey(name);
    // Will, May and Can have these names in every language.
    return !isMeeting(word) && (isStopWord(word, [...languages, 'en']) || /^(?:may|will)$/.test(word));
  });
  return [...wordsIn(question.replace(CHINESE, ' ')).filter(isSubject).flatMap(terms), ...names];
}

/** Whether two words are probably forms of one word, like "Hartmann" and "Hartmannem", or if one contains the other. */
export function areForms(a: string, b: string): boolean {
  const [short = '', long = ''] = a.length < b.length ? [a, b] : [b, a];
  if ((short.length > 3 && long.startsWith(short)) || (short.length > 4 && long.endsWith(short))) return true;
  let same = 0;
  while (short[same] && short[same] === long[same]) same += 1;
  return same > 3 && long.length - same < 3;
}
