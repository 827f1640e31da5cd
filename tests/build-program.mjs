import { build } from '../tools/build.mjs';
import { takeTurn } from '../tools/running.mjs';

/**
 * Builds the program once for all tests that start it, in case it has changed since the last setup. Two builds at the
 * same time would delete each other's files.
 */
export default async function buildProgram() {
  const endTurn = takeTurn();
  await build().finally(endTurn);
}
