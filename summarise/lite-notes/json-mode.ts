/**
 * The alternative way to write notes: the model fills in a JSON record for each piece, or for a short transcript as a
 * whole.
 */

import type { ChatMessage } from '../prompt-rules';
import {
  LIGHT_CHUNK_PARTIAL_SCHEMA,
  LIGHT_SCHEMA,
  LIGHT_TLDR_SCHEMA,
  lightChunkMessages,
  lightChunkMessagesC,
  lightChunkMessagesPartial,
  lightMergeMessages,
  lightMessages,
  lightTldrTitleMessages,
} from './json-prompts';
import { type ChunkPartial, extractIsEmpty, type LightNotes, type NotesDraft } from './light-notes';
import { errorDetails, type LightRun, replyForLog } from './light-run';
import { lightFitsOneCall, splitIntoChunks } from './lite-chunking';
import { mergeNotes } from './merge-notes';
import { notesOfDraft } from './own-notes';
import { parseLightNotes, unwrapLightRunnerText } from './read-reply';
import { analyseTranscript, formatHintsForChunk, hintsForChunk, type RuleHints } from './rules-transcript';
import { buildTitleAndTldr } from './title-and-tldr';

const REPLY_TOKENS = 900;
/** How many partial notes are merged in one call. */
const MERGED_AT_ONCE = 8;

type Generation = { strict?: boolean; maxTokens?: number; schema?: object };

async function runLightGeneration(
  messages: ChatMessage[],
  { runner, genChunksMs }: LightRun,
  { strict = false, maxTokens = REPLY_TOKENS, schema = LIGHT_SCHEMA }: Generation = {},
): Promise<NotesDraft | null> {
  const started = performance.now();
  try {
    const reply = await runner(messages, { maxTokens, temperature: strict ? 0.12 : 0.2, schema });
    genChunksMs.push(Math.round(performance.now() - started));
    const text = unwrapLightRunnerText(reply);
    const notes = parseLightNotes(text);
    console.info(`tavlo: light summary ${notes ? 'raw' : 'parse failed'}`, { strict, ...replyForLog(text) });
    return notes;
  } catch (error) {
    console.warn('tavlo: light summary runner failed', { strict, ...errorDetails(error) });
    throw error;
  }
}

/** Returns null if the record has no content. */
function readRecord(draft: NotesDraft | null, run: LightRun): LightNotes | null {
  const lists = draft && notesOfDraft(draft, run);
  if (!lists || (extractIsEmpty(lists) && !draft.tldr)) return null;
  return { ...lists, ...buildTitleAndTldr(draft, lists, run) };
}

/** Summarises the whole transcript in one call. Returns null if that fails. */
async function attempt(run: LightRun, strict: boolean): Promise<LightNotes | null> {
  try {
    return readRecord(await runLightGeneration(lightMessages(run.transcript, run.meta, strict), run, { strict }), run);
  } catch (error) {
    console.warn('tavlo: light summary attempt failed', { strict, ...errorDetails(error) });
    return null;
  }
}

export async function jsonNotes(run: LightRun): Promise<LightNotes | null> {
  if (!lightFitsOneCall(run.transcript, run.profile)) return summariseInPieces(run);
  return (await attempt(run, false)) ?? attempt(run, true);
}

/** Summarises a transcript in pieces. Their notes are merged by rules or by the model. */
function summariseInPieces(run: LightRun): Promise<LightNotes | null> {
  const mergesByRules = run.profile.usesRules || run.switches.isScratchpad;
  return mergesByRules ? mergedByRules(run) : mergedByModel(run);
}

async function mergedByModel(run: LightRun): Promise<LightNotes | null> {
  const { meta, profile } = run;
  const written = (draft: NotesDraft) => JSON.stringify({ ...draft, ...notesOfDraft(draft, run) });
  const chunks = splitIntoChunks(run.transcript, run.profile);
  let layer: string[] = [];
  for (const [index, chunk] of chunks.entries()) {
    const messages = lightChunkMessages({ chunk, index, count: chunks.length }, meta);
    const notes = await runLightGeneration(messages, run, { maxTokens: profile.chunkMaxTokens });
    if (notes) layer.push(written(notes));
  }
  while (layer.length > MERGED_AT_ONCE) {
    const merged: string[] = [];
    for (let i = 0; i < layer.length; i += MERGED_AT_ONCE) {
      const group = layer.slice(i, i + MERGED_AT_ONCE);
      const notes = await runLightGeneration(lightMergeMessages(group, meta, false), run);
      merged.push(notes ? written(notes) : group.join('\n'));
    }
    layer = merged;
  }
  if (layer.length === 0) return null;
  return readRecord(await runLightGeneration(lightMergeMessages(layer, meta), run, { strict: true }), run);
}

async function mergedByRules(run: LightRun): Promise<LightNotes | null> {
  const { transcript, meta, profile } = run;
  const hints = profile.usesRules ? analyseTranscript(transcript, meta) : null;
  const chunks = splitIntoChunks(run.transcript, run.profile);
  const partials: ChunkPartial[] = [];
  for (const [index, chunk] of chunks.entries()) {
    const part = { chunk, index, count: chunks.length };
    const messages = hints
      ? lightChunkMessagesC(part, meta, formatHintsForChunk(hintsForChunk(hints, chunk)))
      : lightChunkMessagesPartial(part, meta);
    const notes = await runLightGeneration(messages, run, {
      maxTokens: profile.chunkMaxTokens,
      schema: LIGHT_CHUNK_PARTIAL_SCHEMA,
    });
    if (notes) partials.push(notesOfDraft(notes, run));
  }
  if (partials.length === 0) return null;
  const merged = await mergeNotes([...partials, ...(hints ? [soundsOf(hints)] : [])], run.meta);
  const closing = await runLightGeneration(lightTldrTitleMessages(merged, meta), run, {
    strict: true,
    maxTokens: profile.tldrMaxTokens,
    schema: LIGHT_TLDR_SCHEMA,
  });
  return closing && { ...merged, ...buildTitleAndTldr(closing, merged, run) };
}

/** Returns sentences that sound like decisions or questions, to be merged with the model's notes. */
const soundsOf = ({ decisionCues, questions }: RuleHints) => ({
  decisions: decisionCues.map(({ text }) => text.replace(/^decision:\s*/i, '')),
  openQuestions: questions.map(({ text }) => text),
});
