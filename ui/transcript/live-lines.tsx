import { memo } from 'react';

const PAGE_LENGTH = 40;

/**
 * Shows live captions, line by line. They change several times a second, for hours, so only the last page of lines
 * renders again. The end stays visible, unless the user has scrolled up to read something again.
 */
export function LiveLines({ text }: { text: string }) {
  const lines = text.split('\n');
  const pages = Array.from({ length: Math.ceil(lines.length / PAGE_LENGTH) }, (_, i) =>
    lines.slice(i * PAGE_LENGTH, (i + 1) * PAGE_LENGTH).join('\n'),
  );
  return (
    <div className="live-lines">
      <div>
        {pages.map((page, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a page has nothing but its place
          <Page key={i} text={page} />
        ))}
      </div>
    </div>
  );
}

const STAMPED = /^\[(\d+:\d\d)\]\s*(.*)$/;

const Page = memo(function Page({ text }: { text: string }) {
  return (
    <div className="live-page">
      {text.split('\n').map((line, i) => {
        const [, stamp, said = line] = STAMPED.exec(line) ?? [];
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a line has nothing but its place
          <p key={i}>
            {stamp && <span className="stamp">{stamp}</span>}
            <span className="own-direction">{said}</span>
          </p>
        );
      })}
    </div>
  );
});
