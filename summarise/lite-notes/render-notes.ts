import { writeActionItem } from '../action-items';
import type { LightNotes } from './light-notes';

const NONE = '- None recorded.';

function bullet(item: string): string {
  const text = item.trim().replace(/[.\s]+$/, '');
  return /[?!]$/.test(text) ? `- ${text}` : `- ${text}.`;
}

/** Formats the notes for the user. */
export function renderLightMarkdown({ tldr, decisions, actions, highlights, openQuestions }: LightNotes): string {
  const bullets = (items: readonly string[]) => items.filter((item) => item.trim()).map(bullet);
  const sections: [string, string[]][] = [
    ['Executive Summary', tldr.trim() ? [tldr.trim()] : []],
    ['Key Decisions Made', bullets(decisions)],
    ['Action Items', actions.map((action) => `- ${writeActionItem(action)}`)],
    ['Discussion Highlights & Context', bullets(highlights)],
    ['Open Questions / Blockers', bullets(openQuestions)],
  ];
  return sections.map(([heading, lines]) => `## ${heading}\n\n${lines.join('\n') || NONE}\n`).join('\n');
}
