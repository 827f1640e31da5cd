import type { ActionItem, LightNotes } from './light-notes';
import { isNoDate } from './resolve-relative-due';

const NONE = '- None recorded.';

function bullet(item: string): string {
  const text = item.trim().replace(/[.\s]+$/, '');
  return /[?!]$/.test(text) ? `- ${text}` : `- ${text}.`;
}

function actionLine({ what, owner, due }: ActionItem): string {
  const dueBy = due && !isNoDate(due) ? ` (due ${due})` : '';
  return `- ${what.trim()}${owner && ` — ${owner}`}${dueBy}`;
}

/** The notes as the user reads them. */
export function renderLightMarkdown({ tldr, decisions, actions, highlights, openQuestions }: LightNotes): string {
  const bullets = (items: readonly string[]) => items.filter((item) => item.trim()).map(bullet);
  const sections: [string, string[]][] = [
    ['Executive Summary', tldr.trim() ? [tldr.trim()] : []],
    ['Key Decisions Made', bullets(decisions)],
    ['Action Items', actions.filter(({ what }) => what.trim()).map(actionLine)],
    ['Discussion Highlights & Context', bullets(highlights)],
    ['Open Questions / Blockers', bullets(openQuestions)],
  ];
  return sections.map(([heading, lines]) => `## ${heading}\n\n${lines.join('\n') || NONE}\n`).join('\n');
}
