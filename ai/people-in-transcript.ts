/** Finds the people in a recording, which has no list of attendees. */

import { isCapitalisedWord, isGenericLabel, uniqueNames } from '../core/person-names';
import { speakersFromTranscript } from '../speech/transcript-labels';

const WITH_A_TASK =
  /(?<![\p{L}\p{N}])(\p{Lu}[\p{L}'’-]+)(?:\s+(?:will|should|must|has to|needs to|is going to)|,?\s+(?:could|can|would) you)\b/gu;
/**
 * Words that aren't names, although they can begin sentences like these: "This will take long", "Friday will do",
 * "Okay, could you look?"
 */
const NO_NAMES = new Set(
  `absolutely actually afternoon again agreed all alright also amazing and any anybody anyone anything anyway
  awesome both brilliant but certainly cheers cool definitely evening every everybody everyone everything exactly
  excellent fantastic finally fine first folks good great guys hello here hey hiya hmm honestly how ideally
  interesting last later listen look lovely maybe morning most next nice nobody none noone nope not nothing now
  obviously okay one other otherwise people perfect perhaps please right she some somebody someone something sorry
  speaker super sure team thanks that the then there these they this those today tomorrow true understood wait well
  what when where which who why wonderful yeah yep yes you yup`.split(/\s+/),
);
const isNoName = (word: string) => NO_NAMES.has(word.toLowerCase()) || /day$/i.test(word);

/** Returns the speakers whose real names are known. */
export const namedSpeakers = (transcript: string) =>
  speakersFromTranscript(transcript).filter((name) => !isGenericLabel(name));

/** Returns the people who will do something according to the transcript: "Dana will send the report." */
export const peopleWithTasks = (transcript: string) =>
  uniqueNames([...transcript.matchAll(WITH_A_TASK)].map(([, name = '']) => name)).filter(
    (name) => isCapitalisedWord(name) && !isNoName(name),
  );
