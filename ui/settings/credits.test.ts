import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { OSS_CREDITS } from './credits';

test('lists the versions and licences that the lock file contains, sorted by name', () => {
  const { packages: installed } = JSON.parse(readFileSync('package-lock.json', 'utf8'));
  const wrong = OSS_CREDITS.filter(({ verified }) => verified).filter(({ link, version, licence }) => {
    const entry = installed[`node_modules/${link.split('/package/')[1]}`];
    return entry?.version !== version || entry.license !== licence;
  });
  expect(wrong).toEqual([]);
  const names = OSS_CREDITS.map(({ name }) => name);
  expect(names).toEqual([...names].sort((a, b) => a.localeCompare(b, 'en', { sensitivity: 'base' })));
});
