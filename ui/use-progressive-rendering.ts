import { useEffect, useState } from 'react';

/** Returns how many parts of a long page to render so far. Rendering all of them at once would block the window. */
export function useProgressiveRendering(count: number) {
  const [drawn, setDrawn] = useState(1);
  useEffect(() => {
    if (drawn >= count) return;
    const timer = setTimeout(() => setDrawn(drawn + 1));
    return () => clearTimeout(timer);
  }, [drawn, count]);
  return drawn;
}
