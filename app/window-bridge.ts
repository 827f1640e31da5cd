/** Runs in each of our pages before the page's own code, and gives the page access to the main process. */
import { MEETING_PROMPT_CHANNELS, PAGE_START, type PageStart } from '../platform/pages/page-frames';
import { createPageLink, type PageLink } from '../platform/pages/page-link';
import { keepPageInPlace } from '../platform/pages/page-manners';
import { askBeforeCapture } from '../platform/pages/page-media';
import { reportShape } from '../platform/pages/page-shape';
import { operations } from './operations';

type Anything = (...values: unknown[]) => unknown;

function murriBridge({ platform, e2eRecording, displayScale }: PageStart, link: PageLink) {
  const methods = Object.entries(operations).map(([name, { kind, channel, shape }]) => {
    const shaped = (values: unknown[]) => (shape ? (shape as (...values: unknown[]) => unknown[])(...values) : values);
    const method: Record<typeof kind, Anything> = {
      request: async (...given) => link.request(channel, shaped(given)),
      message: (...given) => link.message(channel, shaped(given)),
      subscription: (listener) => link.listen(channel, (...pushed) => (listener as Anything)(...shaped(pushed))),
    };
    return [name, method[kind]] as const;
  });
  return { platform, e2eRecording, displayScale, ...Object.fromEntries(methods) };
}

function meetingPromptBridge({ facts }: PageStart, link: PageLink) {
  const answers = Object.entries(MEETING_PROMPT_CHANNELS).map(([name, channel]) => [
    name,
    () => link.message(channel, []),
  ]);
  return { facts, ...Object.fromEntries(answers) };
}

const global = globalThis as unknown as Record<string, unknown>;
const start = global[PAGE_START] as PageStart | undefined;
delete global[PAGE_START];

if (start) {
  const link = createPageLink(start);
  const give = (name: string, value: object) =>
    Object.defineProperty(global, name, { value: Object.freeze(value), enumerable: true });
  if (start.bridge === 'murri') give('murri', murriBridge(start, link));
  if (start.bridge === 'meetingPrompt') give('meetingPrompt', meetingPromptBridge(start, link));
  keepPageInPlace(start, link);
  askBeforeCapture(link);
  if (start.transparent) reportShape(link);
}
