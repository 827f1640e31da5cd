import { expect, test } from 'vitest';
import { noRoomFor, told } from '../core/told-failures';
import type { Translate } from './locale';
import { downloadProblem } from './on-device-models';

test.each([
  [told.modelNotDownloaded, 'onDeviceFailed'],
  [noRoomFor('5 GB'), 'onDeviceNoRoom 5\u00a0ГБ'],
  [['OTHER', 'The server is closed.'], 'The server is closed.'],
])("explains in the user's language why a model does not arrive: %j", ([, sentence = ''], text) => {
  const t = ((key: string, values?: { size: string }) => [key, values?.size].filter(Boolean).join(' ')) as Translate;
  expect(downloadProblem(sentence, t, 'ru')).toBe(text);
});
