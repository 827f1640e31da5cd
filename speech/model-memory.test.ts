import { expect, test } from 'vitest';
import { createModelMemory } from './model-memory';

const OFF = { TAVLO_LITE_PIPELINE: '0' };

test('runs the speech server, speaker separation and the text model one after another', async () => {
  const order: string[] = [];
  const step =
    (name: string, fails = false) =>
    async () => {
      await new Promise(setImmediate);
      order.push(name);
      if (fails) throw new Error(name);
    };
  const memory = (environment: Record<string, string>) =>
    createModelMemory(
      {
        speechRuntime: { stop: step('server gone', true) },
        diarizer: { ensureInstalled: step('installed'), whenIdle: step('speakers told apart', true) },
        summariser: { preloadLiteRunner: step('text model', true) },
        wanted: (online: boolean) => !online,
      },
      environment,
    );
  const finishMeeting = async ({
    afterWhisperUnloaded,
    whenDiarizerIdle,
    preloadTextModel,
  }: ReturnType<typeof memory>) => {
    order.length = 0;
    await afterWhisperUnloaded(step('labels'));
    await whenDiarizerIdle();
    preloadTextModel(true);
    preloadTextModel(false);
    await new Promise((done) => setTimeout(done, 20));
    return order;
  };
  expect(await finishMeeting(memory({}))).toEqual(['server gone', 'labels', 'speakers told apart', 'text model']);
  expect(await finishMeeting(memory(OFF))).toEqual(['labels']);
});
