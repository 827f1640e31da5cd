import type { PlatformWindow, Windows } from '../platform';

/** A question from the test that has started this program, over the channel between the two processes. */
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

/** Lets the tests of the whole program look into its windows. There is no debugging port for that. */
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
