/** When a recording or meeting began, as its record has it. */
export type StartTime = string | number | Date | null | undefined;

type Person = { displayName?: string; fullName?: string; name?: string };

/** What is known about a recording or meeting beside its transcript. */
export type SummaryMeta = {
  title?: string;
  titleHint?: string;
  attendees?: readonly string[];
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
};

export const startTimeOf = ({ startedAt, recordedAt, when }: SummaryMeta): StartTime => startedAt || recordedAt || when;

/** The names without blanks around them, empty ones and repeats. */
export const distinctNames = (names: readonly (string | undefined)[] = []) => [
  ...new Set(names.map((name) => name?.trim() ?? '').filter(Boolean)),
];
