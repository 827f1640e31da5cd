import { expect, test } from 'vitest';
import { cleanIpcError, errorMessageOr, isSignInCancelled } from './error-text';

const prefix = "Error invoking remote method 'get-recording': Error: ";

test.each([
  [`${prefix}Recording not found. `, 'Recording not found.'],
  [`${prefix}${prefix}Recording not found.`, 'Recording not found.'],
  [prefix.repeat(5), prefix.trim()],
  ['Could not invoke it.', 'Could not invoke it.'],
])('shows the message %j as %j', (message, sentence) => {
  expect(cleanIpcError(message)).toBe(sentence);
});

test('uses the fallback for errors without a message, and knows a cancelled sign-in by code or message', () => {
  expect([new Error(prefix), null, { message: 5 }].map((error) => errorMessageOr(error, 'Failed.'))).toEqual(
    Array(3).fill('Failed.'),
  );
  expect(isSignInCancelled(new Error(`${prefix}Sign-in was cancelled.`))).toBe(true);
  expect(isSignInCancelled({ code: 'SIGN_IN_CANCELLED' })).toBe(true);
  expect(isSignInCancelled(new Error('The sign-in wait timed out. You can try again.'))).toBe(false);
});
