/** Holds the lock of a user-data folder until it is killed. Asked to show itself, it says that it is just ending. */
import { createInstanceLock } from '../platform/linux/instance-lock';

function showAgain() {
  console.log('asked');
  return false;
}

void createInstanceLock()
  .take(process.argv[2] ?? '', showAgain)
  .then((taken) => console.log(taken));
