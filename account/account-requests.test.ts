import { expect, test, vi } from 'vitest';
import { signInRequests } from './account-requests';

test('opens no browser page if the user cancels while the keyring asks for its password', async () => {
  const signUpWithBrowser = vi.fn();
  let answerKeyring = (_: null) => {};
  const signInFromKeyring = () =>
    new Promise<null>((resolve) => {
      answerKeyring = resolve;
    });
  const requests = signInRequests({
    account: { signUpWithBrowser, cancelBrowserAuth: async () => {} },
    changes: { signInFromKeyring },
  } as never);
  const signingUp = requests.accountSignUpBrowser();
  await requests.accountCancelBrowserAuth();
  await expect(signingUp).rejects.toThrow('Sign-in was cancelled.');
  answerKeyring(null);
  expect(signUpWithBrowser).not.toHaveBeenCalled();
});
