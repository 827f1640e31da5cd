import type { Catalogue } from '../library/catalogue/catalogue';
import { OFFLINE_AI_NOT_READY, OFFLINE_AI_SUMMARY_INCOMPLETE, SUMMARY_PENDING } from './user-facing-error';

const REMARKS = [SUMMARY_PENDING, OFFLINE_AI_NOT_READY, OFFLINE_AI_SUMMARY_INCOMPLETE];
const SUMMARIES = { recordings: 'ai_notes', meetings: 'summary' };

/** The ids of those whose summary says itself that it is only there until AI writes one. */
export async function saidToStandIn(
  catalogue: Pick<Catalogue, 'pages'>,
  table: keyof typeof SUMMARIES,
): Promise<string[]> {
  const isStandIn = REMARKS.map(() => `${SUMMARIES[table]} LIKE ?`).join(' OR ');
  const found: string[] = [];
  const pages = catalogue.pages<[id: string, isStandIn: number]>({
    table,
    columns: `id, CASE WHEN ${isStandIn} THEN 1 ELSE 0 END`,
    values: REMARKS.map((remark) => `%_${remark}_%`),
  });
  for await (const page of pages) for (const [id, isOne] of page) if (isOne) found.push(id);
  return found;
}
