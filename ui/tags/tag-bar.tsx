import { type ReactNode, useState } from 'react';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { showSnack } from '../kit';
import { useLocale } from '../locale';
import { useAnswer } from '../use-answer';
import { hasTag, withoutTag } from './tag-picking';
import { TagChips, TagModal, TagSuggestions } from './tags';

type TagBarProps = {
  tags: readonly string[];
  /** Tags that the AI suggests. */
  suggested?: readonly string[];
  /** Shown before the tags. */
  leading?: ReactNode;
  onChange: (make: (tags: string[]) => string[]) => Promise<void>;
};

/** The tags of the open recording or meeting, and everything that the user can do with them. */
export function TagBar({ tags, suggested = [], leading, onChange }: TagBarProps) {
  const { t } = useLocale();
  // The last change may have added a new tag to the library.
  const [known] = useAnswer([], () => bridge().listTags(), [tags]);
  const [picking, setPicking] = useState(false);

  const change = (make: (tags: string[]) => string[]) =>
    void onChange(make).catch((error) => showSnack(errorMessageOr(error, t('couldNotSaveTags'))));
  const accept = (tag: string) => {
    const name = tag.trim();
    if (name) change((list) => (hasTag(list, name) ? list : [...list, name]));
  };
  return (
    <>
      <TagChips
        leading={leading}
        tags={tags}
        onRemove={(tag) => change((list) => withoutTag(list, tag))}
        onAddClick={() => setPicking(true)}
      />
      <TagSuggestions tags={suggested.filter((tag) => !hasTag(tags, tag))} onAccept={accept} />
      {picking && (
        <TagModal tags={tags} known={known} onClose={() => setPicking(false)} onChange={(list) => change(() => list)} />
      )}
    </>
  );
}
