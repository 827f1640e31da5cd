import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import type { RecordingView } from '../../library/recording-view';
import { useLocale } from '../locale';
import { type CardLayout, cardBeside, cardPlace, cardsBetween } from './card-layout';

/** The recording that was opened last. The library scrolls to it when the user comes back from the editor. */
let lastOpened = '';
export function rememberOpened({ id }: RecordingView) {
  lastOpened = id;
}

/** How far beyond the window cards are drawn, so that their covers are there before they become visible. */
const DRAWN_BEYOND_PX = 480;

export type CardPlace = { start: number; top: number; width: number; height: number };

type RecordingsInSightProps = {
  recordings: RecordingView[];
  /** When the query changes, the page scrolls to the start of the results. */
  query: string;
  arrange: (width: number, count: number) => CardLayout;
  /** Draws a recording at its place, as an element with `data-id`. The first button in it opens the recording. */
  draw: (recording: RecordingView, place: CardPlace) => ReactNode;
};

const mainButton = (around: HTMLElement, id: string) =>
  around.querySelector<HTMLElement>(`[data-id="${CSS.escape(id)}"] button`);

/** Draws only the visible recordings, because a library may contain thousands. */
export function RecordingsInSight({ recordings, query, arrange, draw }: RecordingsInSightProps) {
  const { dir } = useLocale();
  const grid = useRef<HTMLDivElement>(null);
  const count = recordings.length;
  const [view, setView] = useState({ width: 0, first: 0, end: 0 });
  const layout = arrange(view.width, count);

  const look = useRef(() => {});
  look.current = () => {
    if (!grid.current) return;
    const { top, width } = grid.current.getBoundingClientRect();
    const [from, to] = [-top - DRAWN_BEYOND_PX, window.innerHeight - top + DRAWN_BEYOND_PX];
    const next = { width, ...cardsBetween(arrange(width, count), from, to, count) };
    if (next.width !== view.width || next.first !== view.first || next.end !== view.end) setView(next);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number of cards changes which are in sight
  useLayoutEffect(() => look.current(), [count]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the results of another search are read from their start
  useLayoutEffect(() => {
    if (grid.current && grid.current.getBoundingClientRect().top < 0) grid.current.scrollIntoView();
  }, [query]);
  useEffect(() => {
    // Renders at once, so that the new cards appear together with the scrolled page, and not one frame later.
    const update = () => flushSync(() => look.current());
    const watcher = new ResizeObserver(update);
    if (grid.current) watcher.observe(grid.current);
    // Any element around the grid may scroll. Scroll events don't bubble, but the document can capture them.
    document.addEventListener('scroll', update, { capture: true, passive: true });
    return () => {
      watcher.disconnect();
      document.removeEventListener('scroll', update, { capture: true });
    };
  }, []);

  const { held, heldIndex, goTo, hold } = useHeldCard(grid, recordings, view.width > 0);
  const press = (event: KeyboardEvent<HTMLElement>) => {
    if (
      !held ||
      event.target !== mainButton(event.currentTarget, held.id) ||
      event.altKey ||
      event.ctrlKey ||
      event.metaKey
    )
      return;
    const next = cardBeside(event.key, heldIndex, layout, count, dir === 'rtl');
    if (next === null) return;
    goTo(next);
    event.preventDefault();
  };

  const drawn = recordings.slice(view.first, view.end).map((recording, i) => ({ recording, index: view.first + i }));
  if (held && heldIndex < view.first) drawn.unshift({ recording: held, index: heldIndex });
  if (held && heldIndex >= view.end) drawn.push({ recording: held, index: heldIndex });

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: arrow keys are a shortcut between buttons that Tab reaches too
    <div
      ref={grid}
      className="library-cards"
      style={{ height: layout.height }}
      onKeyDown={press}
      onFocus={(event) => hold(event.target.closest<HTMLElement>('[data-id]')?.dataset.id ?? '')}
    >
      {drawn.map(({ recording, index }) => {
        return draw(recording, { ...cardPlace(layout, index), width: layout.cardWidth, height: layout.cardHeight });
      })}
    </div>
  );
}

/**
 * Keeps the card with the focus drawn while the user scrolls away from it, so that the arrow keys still work. When the
 * card is deleted, the one that takes its place gets the focus.
 */
function useHeldCard(grid: RefObject<HTMLElement | null>, recordings: RecordingView[], measured: boolean) {
  const [heldId, hold] = useState(lastOpened);
  const heldIndex = heldId ? recordings.findIndex(({ id }) => id === heldId) : -1;
  const lastIndex = useRef(-1);
  const moving = useRef(false);

  const focusCard = (block: ScrollLogicalPosition) => {
    const button = grid.current && mainButton(grid.current, heldId);
    button?.focus({ preventScroll: true });
    button?.closest('[data-id]')?.scrollIntoView({ block });
  };
  const goTo = (index: number) => {
    moving.current = true;
    hold(recordings[index]?.id ?? '');
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: once the card to go to is drawn
  useLayoutEffect(() => {
    if (moving.current) focusCard('nearest');
    moving.current = false;
  }, [heldId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once the cards have their places
  useEffect(() => {
    if (measured && lastOpened) focusCard('center');
    if (measured) lastOpened = '';
  }, [measured]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the card has gone or moved
  useLayoutEffect(() => {
    const isGone = heldId !== '' && heldIndex < 0;
    if (isGone && document.activeElement === document.body) goTo(Math.min(lastIndex.current, recordings.length - 1));
    lastIndex.current = heldIndex;
  }, [heldIndex]);

  return { held: recordings[heldIndex], heldIndex, goTo, hold };
}
