import { useCallback, useEffect, useState } from 'react';
import type { Size } from '../../platform';
import { bridge } from '../bridge';

/**
 * Returns the size of the page in points of the screen, and undoes the browser's zoom. That is the same for all of
 * Tavlo's pages, so a user who enlarges the library would otherwise make the bar larger than its window.
 */
export function usePageSize(): Size {
  const { displayScale } = bridge();
  const measure = useCallback(() => {
    const zoom = displayScale / window.devicePixelRatio;
    document.documentElement.style.zoom = String(zoom);
    return { width: Math.round(window.innerWidth / zoom), height: Math.round(window.innerHeight / zoom) };
  }, [displayScale]);
  const [size, setSize] = useState(measure);
  useEffect(() => {
    const resized = () => setSize(measure());
    window.addEventListener('resize', resized);
    return () => window.removeEventListener('resize', resized);
  }, [measure]);
  return size;
}
