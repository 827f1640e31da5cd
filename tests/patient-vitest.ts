import { expect, vi } from 'vitest';
import { PATIENCE_MS } from './patience';

type Limits = number | { timeout?: number; interval?: number };

function patiently(given: Limits = {}) {
  const { timeout = 0, ...others } = typeof given === 'number' ? { timeout: given } : given;
  return { ...others, timeout: Math.max(timeout, PATIENCE_MS) };
}

const { waitFor, waitUntil } = vi;
vi.waitFor = (look, limits) => waitFor(look, patiently(limits));
vi.waitUntil = (look, limits) => waitUntil(look, patiently(limits));
const { poll } = expect;
expect.poll = (look, limits) => poll(look, patiently(limits));
