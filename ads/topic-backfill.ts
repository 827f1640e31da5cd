import type { LibraryContext } from '../account/library-context';
import type { Catalogue } from '../library/catalogue/catalogue';
import type { TopicRow } from './ad-topics';

const BATCH = 2;
const IDLE_MS = 15_000;
const FAILURES_AT_MOST = 3;

/** The last recording that was classified. */
type Cursor = { created_at: string; id: string };

type Outside = {
  catalogue: Pick<Catalogue, 'all'>;
  libraryContext: () => LibraryContext;
  isBusy: () => boolean;
  classifyAndStore: (row: TopicRow) => Promise<void>;
  idleMs?: number;
};

/** Gives older recordings their topics, a few at a time, while nothing is being recorded. */
export function createTopicBackfill({ catalogue, libraryContext, isBusy, classifyAndStore, ...given }: Outside) {
  const { idleMs = IDLE_MS } = given;
  let timer: NodeJS.Timeout | undefined;
  let cursor: Cursor = { created_at: '', id: '' };
  let accountId = '';
  let failures = 0;

  const nextBatch = () =>
    catalogue.all<TopicRow & Cursor>(
      `SELECT id, title, tags, ai_notes, transcript, duration_ms, created_at FROM recordings
       WHERE (TRIM(COALESCE(ai_notes, '')) <> '' OR TRIM(COALESCE(transcript, '')) <> '')
         AND COALESCE(velmo_ad_topic_source, '') <> 'ai'
         AND (created_at, id) > (?, ?)
       ORDER BY created_at, id LIMIT ${BATCH}`,
      [cursor.created_at, cursor.id],
    );

  /** Returns whether there was anything left to do. */
  async function runBatch(): Promise<boolean> {
    const began = accountId;
    const rows = await nextBatch();
    for (const row of rows) {
      await classifyAndStore(row);
      // The account has changed, and its library is gone through from the beginning.
      if (accountId !== began) return true;
      cursor = { created_at: row.created_at, id: row.id };
    }
    return rows.length > 0;
  }

  async function tick() {
    let goesOn = true;
    if (!isBusy()) {
      try {
        goesOn = await runBatch();
        failures = 0;
      } catch (error) {
        console.warn('tavlo: ad topics', error);
        failures += 1;
        goesOn = failures < FAILURES_AT_MOST;
      }
    }
    if (goesOn) schedule();
  }
  function schedule() {
    clearTimeout(timer);
    timer = setTimeout(() => void tick(), idleMs).unref();
  }

  return {
    /** Starts with the library of the account in use. Does nothing if that is still the same account. */
    start() {
      if (accountId === libraryContext().accountId) return;
      accountId = libraryContext().accountId;
      cursor = { created_at: '', id: '' };
      failures = 0;
      schedule();
    },
    stop: () => clearTimeout(timer),
  };
}
