/** Finds the people of a recording for which nobody has made a list of attendees. */

import { isCapitalisedWord, isGenericLabel, uniqueNames } from '../core/person-names';
import { speakersFromTranscript } from '../speech/transcript-labels';

const WITH_A_TASK =
  /(?<![\p{L}\p{N}])(\p{Lu}[\p{L}'’-]+)(?:\s+(?:will|should|must|has to|needs to|is going to)|,?\s+(?:could|can|would) you)\b/gu;
/** "This will take long", "Friday will do", "Okay, could you look?" */
const NO_NAMES = new Set(
  `actually afternoon again all alright also and any anybody anyone anything anyway both brilliant but cheers cool
  evening every everybody everyone everything exactly excellent fantastic finally fine first good great guys hello
  here hey hiya hmm how last listen look lovely maybe morning most next nice nobody none noone not nothing now okay
  one other people perfect perhaps please right she some somebody someone something sorry speaker sure team thanks
  that the then there these they this those today tomorrow true wait well what when where which who why wonderful
  yeah yes you`.split(/\s+/),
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
