import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

const common = { testTimeout: 60_000, hookTimeout: 120_000 };
const wholeProgram = ['tests/*program.test.ts'];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...common,
          name: 'parts',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['node_modules', 'build', 'vendor', ...wholeProgram],
          // Many tests drive browsers, encoders and databases, which want cores of their own.
          maxWorkers: Math.max(1, Math.ceil(availableParallelism() * 0.6)),
          sequence: { groupOrder: 0 },
        },
      },
      {
        test: {
          ...common,
          name: 'program',
          include: wholeProgram,
          // Sign-in comes back to a fixed port, so there can be one program on a machine at a time.
          maxWorkers: 1,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
