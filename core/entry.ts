import { createPlatform } from '../platform';
import { isSmokeTest, run } from './smoke-test';
import { appVersion } from './version';


if (isSmokeTest()) {
  const readiness = createPlatform().readiness();
  void run({
    name: 'tavlo',
    version: appVersion(),
    platform: process.platform,
    ready: async () => {
      if (!readiness.ok) throw new Error(readiness.sentence);
    },
    exit: (code) => process.exit(code),
  });
} else {
  // The start check must not load the program, which would take the lock and open windows.
  void import('./main.js');
}
