import { useEffect, useState } from 'react';
import { repeatWhileVisible } from './in-sight';

const CLOCK_MS = 30_000;

/** Returns the current time, updated often enough for "2 minutes ago" and "Join meeting". */
export function useNow() {
  const [now, setNow] = useState(() => Date.now());
  useEffect(() => repeatWhileVisible(() => setNow(Date.now()), CLOCK_MS), []);
  return now;
}
