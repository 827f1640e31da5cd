import { useState } from 'react';
import { mediaUrl } from '../../library/media/media-url';
import { bridge } from '../bridge';
import { MeetingMediaPlayer } from '../media/media-player';
import { NameHighlighter } from '../people/name-highlighter';
import { SearchModelCard } from '../settings/models';
import { TagChips, TagModal, TagSuggestions } from '../tags/tags';

/** Shows the parts that the editor, the list and the meeting page share, and the card of the search model. */
export function Widgets({ mediaFolder }: { mediaFolder: string }) {
  const [tags, setTags] = useState(['Design', 'Onboarding']);
  const [picking, setPicking] = useState(false);
  const file = (name: string) => mediaUrl(`${mediaFolder}/${name}`);
  return (
    <main className="stage">
      <div>
        <div className="card">
          <h2>Design review</h2>
          <TagChips
            tags={tags}
            onRemove={(tag) => setTags(tags.filter((other) => other !== tag))}
            onAddClick={() => setPicking(true)}
          />
          <TagSuggestions tags={['Quarterly numbers']} onAccept={(tag) => setTags([...tags, tag])} />
          <p>
            <NameHighlighter text="Amira sends the notes to Tomasz." names={['Amira Haddad', 'Tomasz Zieliński']} />
          </p>
          <MeetingMediaPlayer kind="audio" url={file('meeting.webm')} durationMs={0} />
          <MeetingMediaPlayer kind="video" url={file('meeting.mp4')} poster={file('poster.jpg')} />
        </div>
        <SearchModelCard save={(patch) => bridge().setSettings(patch)} />
        {picking && (
          <TagModal
            tags={tags}
            known={['Bug', 'Design', 'How-to', 'Ideas', 'Release', 'Support']}
            onClose={() => setPicking(false)}
            onChange={setTags}
          />
        )}
      </div>
    </main>
  );
}
