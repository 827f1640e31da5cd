import { expect, test } from 'vitest';
import { snapshotFromVmStat } from './darwin-available-memory';

test('counts memory that macOS can reclaim as available', () => {
  const text = `Mach Virtual Memory Statistics: (page size of 16384 bytes)
Pages free:                                3.
Pages active:                            100.
Pages inactive:                           90.
Pages speculative:                         5.
Pages wired down:                         40.
Pages purgeable:                           2.
Pages occupied by compressor:             20.
`;
  const page = 16_384;
  expect(snapshotFromVmStat(text, 1000 * page)).toMatchObject({
    availableBytes: 100 * page,
    availableFromUsed: (1000 - 193 - 40 - 20) * page,
  });
});
