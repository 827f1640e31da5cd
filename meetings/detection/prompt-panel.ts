import type { Displays, PlatformWindow, Windows } from '../../platform';
import { MEETING_PROMPT_CHANNELS } from '../../platform/pages/page-frames';
import { PROMPT_SIZE } from './prompt-size';
import type { PromptFacts } from './prompt-texts';

const PAGE = '/meeting-prompt/index.html?view=meeting-prompt';
const FROM_EDGE = 16;

export type PromptAnswers = {
  start: () => void;
  /** Not now. */
  dismiss: () => void;
  /** Not for this meeting. */
  disable: () => void;
};

type Outside = {
  windows: Pick<Windows, 'open'>;
  displays: Pick<Displays, 'primary' | 'onChange'>;
  iconPath: string;
  listenChannel: (channel: string, heard: { fromWindow: (caller: PlatformWindow) => void }) => () => void;
};

/**
 * Opens a small window above everything else, because the user must see the question while working in other programs.
 */
export function createPromptPanel({ windows, displays, iconPath, listenChannel }: Outside) {
  return function openPanel(facts: PromptFacts, answers: PromptAnswers): { close(): void } {
    const corner = () => {
      const { x, y, width } = displays.primary().workArea;
      return { x: Math.round(x + width - PROMPT_SIZE.width - FROM_EDGE), y: Math.round(y + FROM_EDGE) };
    };
    const window = windows.open({
      page: PAGE,
      title: 'Tavlo',
      bridge: 'meetingPrompt',
      facts,
      size: PROMPT_SIZE,
      position: corner(),
      iconPath,
      frameless: true,
      transparent: true,
      resizable: false,
      listed: false,
      floating: 'screen-saver',
      visible: false,
    });
    const names = Object.keys(MEETING_PROMPT_CHANNELS) as (keyof PromptAnswers)[];
    const stopListening = names.map((name) =>
      listenChannel(MEETING_PROMPT_CHANNELS[name], { fromWindow: (caller) => caller === window && answers[name]() }),
    );
    window.on('ready-to-show', () => window.show({ focus: false }));
    // The displays can change while it is open, for example when a laptop is docked.
    const stopFollowing = displays.onChange(() => window.setBounds({ ...corner(), ...PROMPT_SIZE }));
    window.on('closed', () => {
      for (const stop of [...stopListening, stopFollowing]) stop();
      answers.dismiss();
    });
    return { close: () => !window.isDestroyed() && window.destroy() };
  };
}
