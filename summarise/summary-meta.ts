/** When a recording or meeting began, as its record has it. */
export type StartTime = string | number | Date | null | undefined;

type Person = { displayName?: string; fullName?: string; name?: string };

/** What is known about a recording or meeting. A record never changes: whoever knows more makes a new one. */
export type SummaryMeta = Readonly<{
  title?: string;
  titleHint?: string;
  attendees?: readonly string[];
  /** People who may only be talked about: they can have tasks, but no voice is taken for theirs. */
  mentioned?: readonly string[];
  knownTags?: readonly string[];

  startedAt?: StartTime;
  recordedAt?: StartTime;
  when?: StartTime;

  ownerName?: string;
  selfName?: string;
  localName?: string;
  displayName?: string;
  owner?: Person;
  profile?: Person;
  settings?: Person;
  /** Who the voices of the transcript are: "Speaker 1" and a name. */
  speakerMap?: Readonly<Record<string, string>>;

  orgInstructions?: string;
  /** What the user wants changed in notes that exist already. */
  revisionRequest?: string;

  transcript?: string;
}>;

/** For what takes a look at the whole transcript: it is worked out once for each record, and forgotten with it. */
export function oncePerMeta<Answer>(work: (meta: SummaryMeta) => Answer): (meta: SummaryMeta) => Answer {
  const answers = new WeakMap<SummaryMeta, { answer: Answer }>();
  return (meta) => {
    const known = answers.get(meta) ?? { answer: work(meta) };
    answers.set(meta, known);
    return known.answer;
  };
}

export const startTimeOf = ({ startedAt, recordedAt, when }: SummaryMeta): StartTime => startedAt || recordedAt || when;

/** The names without blanks around them, empty ones and repeats. */
export const distinctNames = (names: readonly (string | undefined)[] = []) => [
  ...new Set(names.map((name) => name?.trim() ?? '').filter(Boolean)),
];
