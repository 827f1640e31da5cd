import { join } from 'node:path';
import { moduleFolder } from '../../core/folders';
import { forEachInSlices } from '../../core/for-each-in-slices';
import type { Settings } from '../../core/settings-values';
import { type ModelProcess, startModelProcess } from '../../summarise/runner/model-process';
import type { SearchModelPlace } from '../search-model-files';
import type { AskMeeting } from './ask-meeting';
import { createEmbeddingCache, MAX_EMBEDDINGS } from './embeddings';
import type { Similarities } from './find-meetings';

/** What the process of the search model is asked. */
export type SearchQuestions = {
  load: [{ folder: string; threads: number }, null];
  /** Returns the meaning of a text as a vector. */
  embed: [string, number[]];
};

const QUESTION_PREFIX = 'task: search result | query: ';
const SUMMARY_PREFIX = 'title: none | text: ';

/** How many new summaries a question waits for. If there are more, it is answered without searching by meaning. */
const MOST_AWAITED = 30;
/** How long the model stays loaded. Another question often follows, but a recording may need the memory. */
const IDLE_MS = 60_000;

/** The module of the process, as the build has made it. */
const PROCESS_MODULE = join(moduleFolder, 'ai', 'ask', 'search-model-worker.js');

type Outside = {
  files: Pick<SearchModelPlace, 'folder' | 'isPresent'>;
  settings: () => Pick<Settings, 'semanticSearch'>;
  isRecording: () => boolean;
  threads: () => number;
  environment?: NodeJS.ProcessEnv;
  processModule?: string;
};

/** Returns how similar two meanings are, from -1 to 1. */
const cosine = (a: ArrayLike<number>, b: ArrayLike<number>): number => {
  let sum = 0;
  for (let i = 0; i < b.length; i++) sum += (a[i] ?? 0) * (b[i] ?? 0);
  return sum;
};

/** Finds meetings by their meaning. The model has a process of its own, so that a crash can't end a recording. */
export function createSearchModel({ files, settings, isRecording, threads, ...given }: Outside) {
  const { environment = process.env, processModule = PROCESS_MODULE } = given;
  const meanings = createEmbeddingCache(join(files.folder, 'meanings'));
  let isReading = false;
  let loaded: Promise<ModelProcess<SearchQuestions>> | null = null;
  let idle: NodeJS.Timeout | undefined;

  const isOff = () => ['1', 'true'].includes(environment.TAVLO_NO_EMBED ?? '') || !settings().semanticSearch;

  function load() {
    const model = startModelProcess<SearchQuestions>(processModule);
    const mine = model.ask('load', { folder: files.folder, threads: threads() }).then(() => model);
    const forget = () => {
      if (loaded === mine) loaded = null;
    };
    mine.catch(() => {
      forget();
      model.end();
    });
    void model.ended.then(forget);
    return mine;
  }

  function free() {
    clearTimeout(idle);
    loaded?.then(
      (model) => model.end(),
      () => {},
    );
    loaded = null;
  }

  async function embed(text: string): Promise<number[]> {
    clearTimeout(idle);
    loaded ??= load();
    try {
      const model = await loaded;
      return await model.ask('embed', text);
    } finally {
      clearTimeout(idle);
      idle = setTimeout(free, IDLE_MS).unref();
    }
  }

  const canSearch = () => !isOff() && !isRecording() && files.isPresent();

  /** Returns the summaries that are searched by meaning, with their meetings' ids. */
  const summariesOf = (meetings: AskMeeting[]) =>
    meetings
      .map(({ id, summary }) => ({ id, text: summary.trim() }))
      .filter(({ text }) => text)
      .slice(0, MAX_EMBEDDINGS);

  async function unreadOf(summaries: { text: string }[]): Promise<string[]> {
    await meanings.open();
    const unread: string[] = [];
    await forEachInSlices(summaries, ({ text }) => {
      if (!meanings.of(text)) unread.push(text);
    });
    return unread;
  }

  async function read(summary: string) {
    await meanings.add(summary, Float32Array.from(await embed(SUMMARY_PREFIX + summary)));
  }

  return {
    free,

    /** Null if searching by meaning is off, the model isn't here, or something is being recorded. */
    similaritiesUntil(signal: AbortSignal): Similarities | null {
      if (!canSearch()) return null;
      return async (question, meetings) => {
        const summaries = summariesOf(meetings);
        const unread = await unreadOf(summaries);
        if (unread.length > MOST_AWAITED) throw new Error(`${unread.length} summaries are still to be read`);
        const asked = await embed(QUESTION_PREFIX + question);
        for (const summary of unread) {
          signal.throwIfAborted();
          if (isRecording()) throw new Error('a recording has begun');
          await read(summary);
        }
        const found = new Map<string, number>();
        await forEachInSlices(summaries, ({ id, text }) => found.set(id, cosine(asked, meanings.of(text) ?? [])));
        return found;
      };
    },

    /** Reads new summaries, so that later questions don't have to wait. Stops when a recording begins. */
    async readAhead(meetings: AskMeeting[]): Promise<void> {
      if (isReading || !canSearch()) return;
      isReading = true;
      try {
        for (const summary of await unreadOf(summariesOf(meetings))) {
          if (!canSearch()) return;
          await read(summary);
        }
      } finally {
        isReading = false;
      }
    },
  };
}

export type SearchModel = ReturnType<typeof createSearchModel>;
