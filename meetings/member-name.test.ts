import { expect, test } from 'vitest';
import { nameFromEmail } from './member-name';

test.each([
  ['jane.doe+work@northwind.example', 'Jane Doe Work'],
  ['omar.haddad2@northwind.example', 'Omar Haddad'],
  ['u4711@northwind.example', 'U4711'],
  ['_łukasz_@northwind.example', 'Łukasz'],
  ['No-Reply@northwind.example', ''],
  ['calendar@northwind.example', ''],
  ['c_188@resource.calendar.google.com', ''],
])('reads %s as the name %j', (address, name) => {
  expect(nameFromEmail(address)).toBe(name);
});
