import { bridge } from '../bridge';
import { useAnswer } from '../use-answer';
import { selfDisplayName } from './person-names';

/** Returns the user's name. It is empty until it is known. */
export const useSelfName = () => useAnswer('', async () => selfDisplayName(await bridge().accountStatus()))[0];
