import { codeOf } from '../core/user-error';
import { plainErrorMessage } from '../speech/transcribe-error';

export const OFFLINE_AI_NOT_READY = 'Work offline is on, and on-device AI is not ready yet.';
export const SUMMARY_PENDING = 'Summary pending: the AI summary did not finish, so this is a quick local summary.';
export const OFFLINE_AI_SUMMARY_INCOMPLETE =
  'Work offline is on, and the summary did not finish. Open Settings and check on-device AI.';
export const ON_DEVICE_AI_SETUP =
  'On-device AI is not set up correctly. Open Settings, download the model again, and try processing once more.';
export const ON_DEVICE_AI_SUMMARY_FAILED = 'On-device AI could not finish this summary. Try again in a moment.';

/** Names of products that mean nothing to the user. */
const MODEL_VENDOR =
  /\.gguf\b|gemma|claude|gpt-|openai|anthropic|chatgpt|whisper|nemotron|llama[.-]cpp|huggingface|gemini\b/i;
const STACK_LINE = /at .*? \(/i;

/** Returns what the user is told when AI or media processing fails: our own sentences, but no technical messages. */
export function publicMessage(error: unknown, fallback = 'Something went wrong. Try again in a moment.'): string {
  const text = plainErrorMessage(error);
  if (/unknown (local|on-device) model/i.test(text)) return ON_DEVICE_AI_SETUP;
  if (/work offline is on.*gemma|gemma is not ready/i.test(text)) return OFFLINE_AI_NOT_READY;
  if (/gemma could not finish/i.test(text)) return ON_DEVICE_AI_SUMMARY_FAILED;
  // The instructions for installing the transcriber by hand have to name it.
  if (codeOf(error) === 'TOOL_MISSING') return text;
  const isTechnical = MODEL_VENDOR.test(text) || text.length > 240 || STACK_LINE.test(text);
  return !text || isTechnical ? fallback : text;
}
