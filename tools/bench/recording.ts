import type { Extent, Figure } from './measure';
export async function measureRecording(_extent: Extent): Promise<Figure[]> {
  return [];
}
