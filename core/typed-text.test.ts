import { expect, test } from 'vitest';
import { plainAddress, plainCode } from './typed-text';

test('reads addresses and codes from other programs and keyboards', () => {
  const ann = ['\u202aAnn@a.example\u202c ', 'Ann Lee <ann@a.example>', 'mailto:ann@a.example?subject=Hi'];
  expect(ann.map(plainAddress)).toEqual(Array(3).fill('ann@a.example'));
  const both = 'ann lee <ann@a.example>, bo ek <bo@b.example>';
  expect(plainAddress(both)).toBe(both);
  expect(['bo＠b.example', 'İda@c.example'].map(plainAddress)).toEqual(['bo@b.example', 'ida@c.example']);
  expect([' 123 456\u200b', '１２３４５６', '١٢٣٤٥٦', '۱۲۳۴۵۶'].map(plainCode)).toEqual(Array(4).fill('123456'));
});
