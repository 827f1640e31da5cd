import { memo, useCallback, useRef } from 'react';
import type { RecordingView } from '../../library/recording-view';
import { AdSlot } from '../ads/ad-slot';
import { Icon, IconButton } from '../kit';
import { useLocale } from '../locale';
import type { ScreenProps } from '../shell/screens';
import { shownTag } from '../tags/tags';
import { cardLayout } from './card-layout';
import { LazyThumb } from './lazy-thumb';
import { LibraryDialogs, LibraryNotices, useLibrary } from './library-parts';
import { LocationBadge } from './location-badge';
import { cleanRecordingTitle, formatDateAndLength, recipientsOf } from './recording-texts';
import { type CardPlace, RecordingsInSight, rememberOpened } from './recordings-in-sight';

export function LibraryGrid({ refresh, query, onOpen, ...adAudience }: ScreenProps['library']) {
  const library = useLibrary(refresh, query);
  const { found, wanted, share, remove } = library;
  const latest = useRef(onOpen);
  latest.current = onOpen;
  const open = useCallback((recording: RecordingView) => {
    rememberOpened(recording);
    latest.current(recording);
  }, []);
  return (
    <div>
      <LibraryNotices library={library} />
      {found.length > 0 && (
        <RecordingsInSight
          recordings={found}
          query={wanted}
          arrange={cardLayout}
          draw={(recording, place) => (
            <Card key={recording.id} recording={recording} {...place} onOpen={open} onShare={share} onDelete={remove} />
          )}
        />
      )}
      <LibraryDialogs library={library} />
      <AdSlot slot="desktop_library" className="library-ads" {...adAudience} />
    </div>
  );
}

type CardActions = {
  onOpen: (recording: RecordingView) => void;
  onShare: (recording: RecordingView) => void;
  onDelete: (recording: RecordingView) => void;
};

type CardProps = CardActions & CardPlace & { recording: RecordingView };

const Card = memo(function Card({ recording, start, top, width, height, ...actions }: CardProps) {
  const { t, locale } = useLocale();
  const { id, title, has_ai_notes, location_label, tags } = recording;
  const name = cleanRecordingTitle(title);
  const people = recipientsOf(recording).length;
  return (
    <article className="recording-card" data-id={id} style={{ insetInlineStart: start, top, width, height }}>
      <button type="button" className="cover" aria-label={name} onClick={() => actions.onOpen(recording)}>
        <LazyThumb recordingId={id} hasThumb={Boolean(recording.thumb_key || recording.thumb_path)} />
      </button>
      <div className="cover-actions">
        <IconButton
          name="share"
          label={people ? t('sharedWithCount', { count: people }) : t('share')}
          onClick={() => actions.onShare(recording)}
        >
          {people > 0 && <span className="count">{people}</span>}
        </IconButton>
        <IconButton name="trash" className="danger" label={t('delete')} onClick={() => actions.onDelete(recording)} />
      </div>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the cover above is the button */}
      <h2 className="recording-title" title={name} onClick={() => actions.onOpen(recording)}>
        <bdi>{name}</bdi>
      </h2>
      <p className="facts">
        {formatDateAndLength(recording, locale)}
        {has_ai_notes && <Icon name="paragraph" size={14} label={t('notes')} />}
      </p>
      {(location_label || tags.length > 0) && (
        <div className="tag-row">
          <LocationBadge recording={recording} />
          {tags.map((tag) => (
            <span key={tag} className="tag">
              {shownTag(tag, t)}
            </span>
          ))}
        </div>
      )}
    </article>
  );
});
