import type { AiApp } from '../../core/settings-values';
import type { TextKey } from '../locale';

/** The external AI apps that can get a summary, in the order of the menu. */
export const AI_APPS: [app: AiApp, name: TextKey][] = [
  ['chatgpt', 'sendToAiChatgpt'],
  ['claude', 'sendToAiClaude'],
  ['grok', 'sendToAiGrok'],
  ['gemini', 'sendToAiGemini'],
];
