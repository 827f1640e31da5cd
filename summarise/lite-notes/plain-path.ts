/**
 * The usual way to write notes: the model writes plain lines about each piece of a transcript, and rules do the rest.
 */

import { setImmediate as nextTurn } from 'node:timers/promises';
import { tldrMessages } from './extract-prompts';
import { type ChunkPartial, extractIsEmpty, type LightNotes } from './light-notes';
import { errorDetails, type LightRun, replyForLog } from './light-run';
import { splitIntoChunks } from './lite-chunking';
import { mergeNotes } from './merge-notes';
import { extractChunk, isTooLong } from './plain-extract';
import { parseLightNotes, unwrapLightRunnerText } from './read-reply';
import { analyseTranscript } from './rules-transcript';
import { actionsFromTranscript } from './spoken-actions';
import { buildTitleAndTldr, parseTldrPlain } from './title-and-tldr';

const TLDR_TOKENS = 220;

export async function summariseLightPlain(run: LightRun): Promise<LightNotes | null> {
  const hints = analyseTranscript(run.transcript, run.meta);
  await nextTurn();
  const partials: ChunkPartial[] = [];
  const chunks = splitIntoChunks(run.transcript, run.profile);
  await nextTurn();
  for (const [i, chunk] of chunks.entries()) {
    // The prompt says "Part 2 of 5". Pieces in which the model has found nothing don't count.
    const place = { index: partials.length, total: partials.length + chunks.length - i };
    const partial = await extractChunk(chunk, hints, place, run);
    if (!extractIsEmpty(partial)) partials.push(partial);
    // One more step follows, which is the title.
    run.onProgress?.((i + 1) / (chunks.length + 1));
  }
  // If the model finds nothing, the caller uses the quick summary, which says more than a single promise.
  if (partials.length === 0) return null;
  const lists = await mergeNotes(partials, run.meta);
  // If the model has missed all tasks, use the explicit promises in the transcript.
  if (!lists.actions.length) lists.actions = await actionsFromTranscript(run.meta);
  const reply = await closingReply(lists, run);
  // Read as plain lines, JSON would become a summary of braces and quotes.
  return { ...lists, ...buildTitleAndTldr(parseLightNotes(reply) ?? parseTldrPlain(reply), lists, run) };
}

/**
 * Asks for a title and a summary. If the notes of a long meeting don't fit the model's context, tries again with every
 * second one, and then with every fourth.
 */
async function askForTldr(lists: ChunkPartial, run: LightRun, step = 1): Promise<string> {
  const thinned = <Item>(items: Item[]) => items.filter((_, i) => i % step === 0);
  const shown = {
    decisions: thinned(lists.decisions),
    actions: thinned(lists.actions),
    highlights: thinned(lists.highlights),
    openQuestions: thinned(lists.openQuestions),
  };
  try {
    return unwrapLightRunnerText(
      await run.runner(tldrMessages(shown, run.meta), { maxTokens: TLDR_TOKENS, temperature: 0.2 }),
    );
  } catch (error) {
    if (!isTooLong(error) || step === 4) throw error;
    return askForTldr(lists, run, step * 2);
  }
}

async function closingReply(lists: ChunkPartial, run: LightRun): Promise<string> {
  const started = performance.now();
  let reply = '';
  try {
    reply = await askForTldr(lists, run);
  } catch (error) {
    console.warn('tavlo: light plain tldr failed', errorDetails(error));
  }
  run.genChunksMs.push(Math.round(performance.now() - started));
  console.info('tavlo: light plain tldr', replyForLog(reply));
  return reply;
}
