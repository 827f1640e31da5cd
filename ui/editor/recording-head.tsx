import type { RecordingView } from '../../library/recording-view';
import { bridge } from '../bridge';
import { LocationBadge } from '../library/location-badge';
import { TagBar } from '../tags/tag-bar';
import { useAnswer } from '../use-answer';
import type { OpenRecording, RecordingKeeper } from './open-recording';

type TagsProps = { recording: OpenRecording; keeper: RecordingKeeper; suggested?: readonly string[] };

/** Shows where the recording is stored, and its tags. */
export const RecordingTags = ({ recording, keeper, suggested }: TagsProps) => (
  <TagBar
    leading={<LocationBadge recording={recording} />}
    tags={recording.tags}
    suggested={suggested}
    onChange={(make) => keeper.change('tags', make)}
  />
);

/**
 * Suggests tags as soon as the recording has a text, and once more when it has a transcript. The text is sent to Tavlo
 * AI, so this is only for pages that the user has opened on purpose.
 */
export function useSuggestedTags({ id, has_transcript, has_ai_notes, transcribe_pending }: RecordingView) {
  const hasText = has_transcript || (has_ai_notes && !transcribe_pending);
  const ask = async () => (hasText ? bridge().suggestRecordingTags(id) : []);
  const [tags] = useAnswer([], ask, [id, hasText, has_transcript]);
  return tags;
}
