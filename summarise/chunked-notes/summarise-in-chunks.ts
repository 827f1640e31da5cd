/**
 * Writes notes with a larger model: about the whole transcript at once, or about pieces, whose notes it then combines.
 */

import { createHash } from 'node:crypto';
import { createPool } from '../../core/job-pool';
import { userError } from '../../core/user-error';
import { chunkWords } from '../chunk-words';
import type { ChatMessage } from '../prompt-rules';
import type { ModelRunner } from '../runner/model-runner';
import type { SummaryMeta } from '../summary-meta';
import { topicTags } from '../tag-quality';
import { chunkPrompt, mergePrompt, titleTagsPrompt } from './chunked-prompts';
import { NOTES_SCHEMA, parseNotes, parseTitleTags, thinNotes, titleAndTags } from './notes-record';
import { dedupeSections, fixSections, renderNotes } from './notes-sections';

const CHUNK_WORDS = 500;
const OVERLAP_WORDS = 50;
/** How many notes about pieces are combined in one call. */
const STITCH_FAN = 8;
/** The longest transcript that fits the model's context together with rules, instructions and reply. */
const SINGLE_CALL_TOKENS = 5000;
/** The same limit in words, in case tokens can't be counted. */
const SINGLE_CALL_WORDS = 3200;

const ONE_CALL = { maxTokens: 900, schema: NOTES_SCHEMA };
const CHUNK = { maxTokens: 320, schema: NOTES_SCHEMA };
const STITCH = { maxTokens: 400 };
const TITLE = { maxTokens: 80 };

/** Stores the answers of a long job, so that they needn't be requested again after a restart. */
export type Checkpoint = {
  get: (key: string) => string | undefined | Promise<string | undefined>;
  set: (key: string, text: string) => unknown;
};

export type ChunkedRequest = {
  transcript: string;
  meta?: SummaryMeta;
  runner: Pick<ModelRunner, 'sequences' | 'countTokens'> & ((...given: Parameters<ModelRunner>) => Promise<string>);
  checkpoint?: Checkpoint;
  /** Called with the progress, from 0 to 1. */
  onProgress?: (fraction: number) => void;
};

export type ChunkedSummary = {
  /** As markdown. */
  summary: string;
  title: string | null;
  tags: string[];
  chunks: number;
  /** Set if a single call for the whole transcript returned too little. */
  fallback?: 'chunked';
};

const countWords = (text: string) => text.split(/\s+/).filter(Boolean).length;
const hashOf = (texts: readonly string[]) => createHash('sha256').update(texts.join('\0')).digest('hex').slice(0, 16);

async function fitsOneCall(transcript: string, { countTokens }: ChunkedRequest['runner']): Promise<boolean> {
  try {
    return (await countTokens(transcript)) <= SINGLE_CALL_TOKENS;
  } catch {
    return countWords(transcript) <= SINGLE_CALL_WORDS;
  }
}

export async function summariseInChunks(request: ChunkedRequest): Promise<ChunkedSummary> {
  const transcript = request.transcript.trim();
  if (!transcript) throw userError('EMPTY', 'local summariser: empty transcript');
  if (!(await fitsOneCall(transcript, request.runner))) return inPieces(transcript, request);
  const answer = await askFor([transcript], request);
  const notes = parseNotes(answer);
  const words = countWords(transcript);
  const saysTooLittle = notes && words > CHUNK_WORDS && thinNotes(notes, words);
  if (!saysTooLittle) return finished(answer, 1, request);
  return { ...(await inPieces(transcript, request)), fallback: 'chunked' };
}

async function inPieces(transcript: string, request: ChunkedRequest): Promise<ChunkedSummary> {
  const chunks = chunkWords(transcript, { size: CHUNK_WORDS, overlap: OVERLAP_WORDS });
  return finished(await askFor(chunks, request), chunks.length, request);
}

/** Returns the model's notes about all chunks together. */
async function askFor(chunks: string[], { meta = {}, runner, checkpoint, onProgress }: ChunkedRequest) {
  const total = chunks.length;
  const steps = total + (total > 1 ? Math.ceil(total / STITCH_FAN) : 0) + 1;
  let done = 0;
  const step = () => {
    done += 1;
    onProgress?.(Math.min(1, done / steps));
  };

  async function ask(key: string, messages: ChatMessage[], options: Parameters<ModelRunner>[1]): Promise<string> {
    const known = await checkpoint?.get(key);
    if (known) return known;
    const answer = (await runner(messages, options)).trim();
    try {
      await checkpoint?.set(key, answer);
    } catch (error) {
      // The answer would only be needed after a restart.
      console.warn('tavlo: a part of the notes could not be kept', error);
    }
    return answer;
  }

  const pool = createPool(runner.sequences);
  let hasFailed = false;
  /** Runs as many calls at once as the model supports. After a failure, no further call starts. */
  const inParallel = <Item>(items: Item[], work: (item: Item, index: number) => Promise<string>) =>
    Promise.all(
      items.map((item, index) =>
        pool.enqueue(async () => {
          if (hasFailed) return '';
          try {
            return await work(item, index);
          } catch (error) {
            hasFailed = true;
            throw error;
          }
        }),
      ),
    );

  let texts = await inParallel(chunks, async (chunk, i) => {
    const prompt = chunkPrompt(chunk, i + 1, total, meta);
    const answer = await ask(`chunk:${total}:${i}:${hashOf([chunk])}`, prompt, total === 1 ? ONE_CALL : CHUNK);
    step();
    const notes = total > 1 && parseNotes(answer);
    return notes ? renderNotes(notes, chunk, meta.attendees) : answer;
  });
  if (total === 1) return texts.join('');

  while (texts.length > STITCH_FAN) {
    const groups = Array.from({ length: Math.ceil(texts.length / STITCH_FAN) }, (_, i) =>
      texts.slice(i * STITCH_FAN, (i + 1) * STITCH_FAN),
    );
    texts = await inParallel(groups, (group) =>
      ask(`stitch:${hashOf(group)}`, mergePrompt(group, meta, { isFinal: false }), STITCH),
    );
  }
  const answer = await ask(`final:${hashOf(texts)}`, mergePrompt(texts, meta, { isFinal: true }), ONE_CALL);
  step();
  return answer;
}

/** Returns notes, title and tags from the model's last answer, which may be a record or markdown. */
async function finished(
  answer: string,
  chunks: number,
  { transcript, meta = {}, runner, onProgress }: ChunkedRequest,
): Promise<ChunkedSummary> {
  const notes = parseNotes(answer);
  const summary = dedupeSections(fixSections(notes ? renderNotes(notes, transcript, meta.attendees) : answer));
  let named = titleAndTags(notes ?? {});
  if (!named.title) named = parseTitleTags(await runner(titleTagsPrompt(summary, meta), TITLE));
  onProgress?.(1);
  return { summary, title: named.title, tags: topicTags(named.tags, meta.knownTags), chunks };
}
