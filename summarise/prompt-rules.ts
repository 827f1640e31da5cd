/** The parts that prompts for notes and prompts for answers have in common. */

import type { SummaryMeta } from './summary-meta';

export const NO_MODEL_MENTION =
  'Never mention which AI model, provider or speech engine produced this transcript or summary, or how it was produced. Products discussed in the meeting, including AI models, are named as usual.';

export const TEXT_ONLY_RULE =
  'Text only: use only this transcript, the people list given here, the organisation instructions and past-meeting transcripts. Never look for or ask for videos or images, including screenshots. Never fetch anything from the web or any URL. Never look at local files on this computer based on the participants, such as files linked to meeting attendees. Write plain text only: no images, video, links or URLs in your answer.';

export type ChatMessage = { role: 'system' | 'user'; content: string };

/** Adds the changes that the user wants in the notes. */
export function withRequest(rules: string, { revisionRequest }: SummaryMeta, maxLength = 500): string {
  if (!revisionRequest?.trim()) return rules;
  return `${rules} Also apply this request from the user: "${revisionRequest.slice(0, maxLength)}"`;
}

/**
 * Puts the organisation's instructions first. Models without a system role read them at the top of the user's message.
 */
export function withInstructions(rules: string, { orgInstructions }: SummaryMeta, maxLength?: number): string {
  return orgInstructions?.trim() ? `${orgInstructions.slice(0, maxLength)}\n\n${rules}` : rules;
}
