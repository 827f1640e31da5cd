/**
 * Holds the lock of a user-data folder until the process is killed. If another copy asks it to show its window, it
 * refuses, like a program that is just ending.
 */
import { createInstanceLock } from '../platform/linux/instance-lock';

function showAgain() {
  console.log('asked');
  return false;
}

void createInstanceLock()
  .take(process.argv[2] ?? '', showAgain)
  .then((taken) => console.log(taken));
