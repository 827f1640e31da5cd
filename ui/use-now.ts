import { useEffect, useState } from 'react';

const CLOCK_MS = 30_000;

/** The present, as precise as "2 minutes ago" and "Join meeting" need it. */
export function useNow() {
  const [now, setNow] = useState(() => Date.now());
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), CLOCK_MS);
    return () => clearInterval(timer);
  }, []);
  return now;
}
