/** Finds the people of a recording for which nobody has made a list of attendees. */

import { isCapitalisedWord, isGenericLabel, uniqueNames } from '../core/person-names';
import { speakersFromTranscript } from '../speech/transcript-labels';

const WITH_A_TASK =
  /(?<![\p{L}\p{N}])(\p{Lu}[\p{L}'’-]+)(?:\s+(?:will|should|must|has to|needs to|is going to)|,?\s+(?:could|can|would) you)\b/gu;
const NO_NAME =
  /^(?:i|you|we|they|he|she|it|this|that|these|those|there|here|who|what|when|where|which|why|how|the|(?:every|some|any|no)(?:body|one|thing)?|none|not|now|all|both|one|most|people|today|tomorrow|\w+day|speaker|other|team)$/i;
/** With these, a sentence begins: "Okay, could you …" */
const OPENING =
  /^(?:actually|again|ah|alright|also|and|anyway|but|cool|exactly|fine|finally|first|good|great|hello|hey|hi|hm+|last|listen|look|lovely|maybe|next|no|nice|oh|ok|okay|perfect|perhaps|please|right|so|sorry|sure|thanks|then|true|uh|um|well|yeah|yes)$/i;

/** Who speaks under a name. */
export const namedSpeakers = (transcript: string) =>
  speakersFromTranscript(transcript).filter((name) => !isGenericLabel(name));

/** Of whom somebody says that they will do something: "Dana will send the report." */
export const peopleWithTasks = (transcript: string) =>
  uniqueNames([...transcript.matchAll(WITH_A_TASK)].map(([, name = '']) => name)).filter(
    (name) => isCapitalisedWord(name) && !NO_NAME.test(name) && !OPENING.test(name),
  );
