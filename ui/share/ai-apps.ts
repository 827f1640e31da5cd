import type { AiApp } from '../../core/settings-values';
import type { TextKey } from '../locale';

/** The AI apps outside that a summary can be handed to, in the order in which they are offered. */
export const AI_APPS: [app: AiApp, name: TextKey][] = [
  ['chatgpt', 'sendToAiChatgpt'],
  ['claude', 'sendToAiClaude'],
  ['grok', 'sendToAiGrok'],
  ['gemini', 'sendToAiGemini'],
];
