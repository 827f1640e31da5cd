import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['**/*.test.{ts,tsx}'],
    exclude: ['node_modules', 'build', 'vendor'],
    // Many tests drive browsers, encoders and databases, which want cores of their own.
    maxWorkers: Math.max(1, Math.ceil(availableParallelism() * 0.6)),
    testTimeout: 60_000,
    hookTimeout: 120_000,
  },
});
