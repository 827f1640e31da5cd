import { format } from 'node:util';
import { expect, test } from 'vitest';
import { userError } from './user-error';

test('logs a failure from outside in one line, and a bug in Tavlo with its stack', async () => {
  const offline = await fetch('http://127.0.0.1:2').catch((error) => userError('CUT_OFF', 'No network.', error));
  expect(format('download:', userError('NO_MODEL', 'No model.', offline))).toMatch(
    /^download: No model\. <- No network\. <- fetch failed <- .+$/,
  );
  const ours = Object.assign(new TypeError('x is undefined'), { code: 'ERR_INVALID_ARG_TYPE' });
  const fault = userError('NO_MODEL', 'No model.', ours);
  expect(format('download:', fault)).toMatch(/No model\.\n.+TypeError: x is undefined\n +at /s);
});
