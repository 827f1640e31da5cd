import { expect, test } from 'vitest';
import { createBus } from '../desktop/bus';
import { sharedScreen } from './shared-sources';

test('tells the user what is missing if the desktop cannot share its screens', async () => {
  expect((await sharedScreen(createBus(null))).obstacle).toMatch(/needs the package xdg-desktop-portal/);
});
