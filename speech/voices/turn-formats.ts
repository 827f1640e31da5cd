/** Parses the output of the speaker tools, which tells who speaks when. Each tool has its own format. */

import type { SpeakerTurn } from '../transcript-segment';

const milliseconds = (seconds: number) => Math.round(seconds * 1000);
const firstNumber = (text: unknown) => Number(/\d+/.exec(String(text ?? ''))?.[0] ?? 0);

/** Parses lines such as `12.480 -- 15.020 speaker_01`, and ignores others, which report the progress. */
export function parseTurns(text: string): SpeakerTurn[] {
  return text.split('\n').flatMap((line) => {
    const found = /^\s*(\d+(?:\.\d+)?)\s+--\s+(\d+(?:\.\d+)?)\s+speaker[_\-\s]?(\d+)/i.exec(line);
    if (!found) return [];
    const [start, end, speaker] = found.slice(1).map(Number) as [number, number, number];
    return [{ startMs: milliseconds(start), endMs: milliseconds(end), speaker }];
  });
}

/**
 * Parses RTTM, the usual format for speaker turns: `SPEAKER <file> 1 <start> <duration> <NA> <NA> <speaker> <NA> <NA>`.
 */
function parseRttm(text: string): SpeakerTurn[] {
  return text.split('\n').flatMap((line) => {
    const [kind = '', , , from, lasting, , , speaker] = line.trim().split(/\s+/);
    const [start, duration] = [Number(from), Number(lasting)];
    if (kind.toUpperCase() !== 'SPEAKER' || !Number.isFinite(start + duration)) return [];
    const [startMs, endMs] = [milliseconds(start), milliseconds(start + duration)];
    return [{ startMs, endMs, speaker: firstNumber(speaker) }];
  });
}

/** The tool writes RTTM to a file or prints it. Other versions print JSON, or lines like those of `parseTurns`. */
export function parseNemotronOutput(output: string, rttm: string): SpeakerTurn[] {
  const fromRttm = parseRttm(rttm || output);
  const turns = fromRttm.length ? fromRttm : parseJsonTurns(output);
  return turns.length ? countedFromZero(turns) : parseTurns(output);
}

type Row = Record<string, unknown>;

function parseJsonTurns(text: string): SpeakerTurn[] {
  let given: unknown;
  try {
    given = JSON.parse(text);
  } catch {
    return [];
  }
  const { segments, turns, speaker_turns } = (given ?? {}) as Row;
  const rows = [given, segments, turns, speaker_turns].find(Array.isArray) ?? [];
  return rows.flatMap((row: Row | null) => {
    if (typeof row !== 'object' || !row) return [];
    const start = Number(row.start ?? row.begin ?? row.start_time ?? row.startSec ?? Number.NaN);
    const end = Number(row.end ?? row.stop ?? row.end_time ?? row.endSec ?? Number.NaN);
    if (!Number.isFinite(start + end)) return [];
    const speaker = firstNumber(row.speaker ?? row.speaker_id ?? row.label);
    return [{ startMs: milliseconds(start), endMs: milliseconds(end), speaker }];
  });
}

function countedFromZero(turns: SpeakerTurn[]): SpeakerTurn[] {
  const lowest = turns.reduce((least, { speaker }) => Math.min(least, speaker), Number.POSITIVE_INFINITY);
  return lowest === 1 ? turns.map((turn) => ({ ...turn, speaker: turn.speaker - 1 })) : turns;
}
