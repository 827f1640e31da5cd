/** Runs a program that stays, and is killed beside it. */
import { startProgram } from '../core/run-program';

console.log(startProgram('sleep', ['60']).pid);
