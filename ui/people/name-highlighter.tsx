import { segmentParticipantNames } from './participant-names';

/** Shows a text and marks the names of people in it. */
export function NameHighlighter({ text, names }: { text: string; names: readonly string[] }) {
  if (!names.length) return text;
  return segmentParticipantNames(text, names).map(({ kind, value }, i) =>
    kind === 'name' ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the same name may stand in a text several times
      <span key={i} className="meeting-person-tag">
        {value}
      </span>
    ) : (
      value
    ),
  );
}
