import type { PlatformWindow, Windows } from '../platform';

/** What the test that started this program asks of it, over the channel that only a parent process has. */
export type TestQuestion = {
  id: number;
  /** The `view` of the window that is meant. */
  view: string;
  ask: 'evaluate' | 'picture' | 'visible' | 'close';
  expression?: string;
};
export type TestAnswer = { id: number; value?: unknown; error?: string };

const viewOf = (window: PlatformWindow) => window.evaluate<string>(`new URLSearchParams(location.search).get('view')`);

async function answer({ view, ask, expression = '' }: TestQuestion, windows: Windows) {
  for (const window of windows.all()) {
    if (window.isDestroyed() || (await viewOf(window).catch(() => '')) !== view) continue;
    if (ask === 'evaluate') return window.evaluate(expression);
    if (ask === 'picture') return (await window.capturePage()).toString('base64');
    if (ask === 'visible') return window.isVisible() && !window.isMinimized();
    return window.close();
  }
  if (ask === 'visible') return false;
  throw new Error(`No window shows the view "${view}".`);
}

/** Lets whole-program tests look into the windows, which no debugging port offers. */
export function answerTests(windows: Windows) {
  process.on('message', async (question: TestQuestion) => {
    const reply: TestAnswer = { id: question.id };
    try {
      reply.value = await answer(question, windows);
    } catch (error) {
      reply.error = String(error);
    }
    process.send?.(reply);
  });
}
