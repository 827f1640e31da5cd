/** Holds the lock of a user-data folder until it is killed. */
import { createInstanceLock } from '../platform/linux/instance-lock';

void createInstanceLock()
  .take(process.argv[2] ?? '', () => {})
  .then((taken) => console.log(taken));
