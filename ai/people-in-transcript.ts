/** Finds the people of a recording for which nobody has made a list of attendees. */

import { isCapitalisedWord, isGenericLabel, uniqueNames } from '../core/person-names';
import { speakersFromTranscript } from '../speech/transcript-labels';

const WITH_A_TASK =
  /(?<![\p{L}\p{N}])(\p{Lu}[\p{L}'’-]+)(?:\s+(?:will|should|must|has to|needs to|is going to)|,?\s+(?:could|can|would) you)\b/gu;
/** "This will take long", "Friday will do", "Okay, could you look?" */
const NO_NAMES = new Set(
  `actually again all alright also and any anybody anyone anything anyway both but cool every everybody everyone
  everything exactly finally fine first good great hello here hey hmm how last listen look lovely maybe most next
  nice nobody none noone not nothing now okay one other people perfect perhaps please right she some somebody
  someone something sorry speaker sure team thanks that the then there these they this those today tomorrow true
  well what when where which who why yeah yes you`.split(/\s+/),
);
const isNoName = (word: string) => NO_NAMES.has(word.toLowerCase()) || /day$/i.test(word);

/** Who speaks under a name. */
export const namedSpeakers = (transcript: string) =>
  speakersFromTranscript(transcript).filter((name) => !isGenericLabel(name));

/** Of whom somebody says that they will do something: "Dana will send the report." */
export const peopleWithTasks = (transcript: string) =>
  uniqueNames([...transcript.matchAll(WITH_A_TASK)].map(([, name = '']) => name)).filter(
    (name) => isCapitalisedWord(name) && !isNoName(name),
  );
