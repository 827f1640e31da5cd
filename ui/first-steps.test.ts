import { expect, test } from 'vitest';
import { accountIdentities } from './first-steps';

const entry = (userId: string, email: string, active = false) => ({
  userId,
  email,
  active,
  displayName: '',
  avatar: '',
});

test('recognises an account by any of its ids and addresses, ignoring the case of addresses', () => {
  const accounts = [entry('amira', 'AMIRA@northwind.example'), entry('tom', 'tom@x.example'), entry('old', ' ', true)];
  const account = { signedIn: true, configured: true, userId: ' amira ', email: 'Amira@Northwind.example', accounts };
  expect(accountIdentities({ ...account, userId: 'amira' })).toEqual(['amira', 'amira@northwind.example', 'old']);
  expect(accountIdentities({ ...account, userId: undefined, email: undefined })).toContain('tom@x.example');
});
