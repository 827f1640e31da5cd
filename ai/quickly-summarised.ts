import type { Catalogue } from '../library/catalogue/catalogue';
import { FOLLOW_UPS } from './quick-summary';

const SUMMARIES = { recordings: 'ai_notes', meetings: 'summary' };

/** Returns the ids of all recordings or meetings with a quick summary, which AI should still replace. */
export async function quicklySummarised(
  catalogue: Pick<Catalogue, 'pages'>,
  table: keyof typeof SUMMARIES,
): Promise<string[]> {
  const summary = SUMMARIES[table];
  const found: string[] = [];
  const pages = catalogue.pages<[id: string, isQuick: number]>({
    table,
    columns: `id, CASE WHEN ${summary} LIKE ? THEN 1 ELSE 0 END`,
    values: [`%${FOLLOW_UPS}%`],
  });
  for await (const page of pages) for (const [id, isQuick] of page) if (isQuick) found.push(id);
  return found;
}
