/** When a recording or meeting began, in the form that its record has. */
export type StartTime = string | number | Date | null | undefined;

/**
 * What is known about a recording or meeting. Never change such a record, because results are cached for it. Create a
 * new one instead.
 */
export type SummaryMeta = Readonly<{
  title?: string;
  titleHint?: string;
  attendees?: readonly string[];
  /** People who were perhaps only talked about. They can have tasks, but aren't considered as speakers. */
  mentioned?: readonly string[];
  knownTags?: readonly string[];

  startedAt?: StartTime;
  /** The owner of the recording. "You" if the name isn't known. */
  ownerName?: string;

  orgInstructions?: string;
  /** The changes that the user wants in existing notes. */
  revisionRequest?: string;

  /** Dates and words in notes are compared with it, because models make some up. If it is missing, they are trusted. */
  transcript?: string;
}>;

/** Caches the result of slow work for as long as the object exists. */
export function cachePerObject<About extends object, Answer>(work: (about: About) => Answer): (about: About) => Answer {
  const answers = new WeakMap<About, { answer: Answer }>();
  return (about) => {
    const known = answers.get(about) ?? { answer: work(about) };
    answers.set(about, known);
    return known.answer;
  };
}

/** The same for work that reads the whole transcript. */
export const cachePerMeta = <Answer>(work: (meta: SummaryMeta) => Answer) => cachePerObject(work);

/** Trims the names, and removes empty and repeated ones. */
export const distinctNames = (names: readonly (string | undefined)[] = []) => [
  ...new Set(names.map((name) => name?.trim() ?? '').filter(Boolean)),
];
