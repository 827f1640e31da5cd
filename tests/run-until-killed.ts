/** Starts a program that keeps running, for a test that kills this process. */
import { startProgram } from '../core/run-program';

console.log(startProgram('sleep', ['60']).pid);
