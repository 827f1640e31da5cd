/** Finds the same speakers in two passes of speaker separation, which may have numbered them differently. */

import { type SpeakerTurn, UNKNOWN_SPEAKER } from '../transcript-segment';

type Turns = readonly SpeakerTurn[];

const speakersOf = (turns: Turns) =>
  [...new Set(turns.map(({ speaker }) => speaker))].filter((one) => one !== UNKNOWN_SPEAKER);

type Match = { speaker: number; sharedMs: number };

/**
 * Finds for each new speaker the known one who speaks at the same time for longest, if any. Of equal ones, the first.
 */
function matchSpeakers(turns: Turns, known: Turns): Map<number, Match> {
  const matches = new Map<number, Match>();
  for (const speaker of speakersOf(turns)) {
    const own = turnsOf(turns, speaker);
    for (const old of speakersOf(known)) {
      const sharedMs = sharedMsOf(own, turnsOf(known, old));
      if (sharedMs > (matches.get(speaker)?.sharedMs ?? 0)) matches.set(speaker, { speaker: old, sharedMs });
    }
  }
  return matches;
}

const turnsOf = (turns: Turns, speaker: number) => turns.filter((turn) => turn.speaker === speaker);

/** Returns for how long turns from both lists overlap. */
function sharedMsOf(some: Turns, others: Turns): number {
  let sharedMs = 0;
  for (const turn of some) for (const other of others) sharedMs += overlapMs(turn, other);
  return sharedMs;
}

const overlapMs = (a: SpeakerTurn, b: SpeakerTurn) =>
  Math.max(0, Math.min(a.endMs, b.endMs) - Math.max(a.startMs, b.startMs));

/** Returns the new turns with the speaker numbers of the known ones. */
export function mapSpeakerStable(turns: Turns, known: Turns): SpeakerTurn[] {
  const matches = matchSpeakers(turns, known);
  return turns.map((turn) => ({ ...turn, speaker: matches.get(turn.speaker)?.speaker ?? turn.speaker }));
}

/**
 * Returns the turns of a whole recording with the speaker numbers from live separation. People who are separate in the
 * recording stay separate. Live separation only compares loudness and may find people who don't exist, so it never adds
 * anybody.
 */
export function seedPostStopTurns(live: Turns, turns: Turns): SpeakerTurn[] {
  if (!live.length) return [...turns];
  const matches = [...matchSpeakers(turns, live)].sort(([, a], [, b]) => b.sharedMs - a.sharedMs);
  const numbers = new Map<number, number>();
  const taken = new Set(speakersOf(live));
  for (const [speaker, match] of matches) {
    if (![...numbers.values()].includes(match.speaker)) numbers.set(speaker, match.speaker);
  }
  for (const speaker of speakersOf(turns)) {
    if (numbers.has(speaker)) continue;
    let fresh = speaker;
    while (taken.has(fresh)) fresh += 1;
    taken.add(fresh);
    numbers.set(speaker, fresh);
  }

  return turns.map((turn) => ({ ...turn, speaker: numbers.get(turn.speaker) ?? turn.speaker }));
}
