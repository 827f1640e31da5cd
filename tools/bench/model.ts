import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { collapseLoopedSpeech } from '../../speech/looped-speech';
import { summariseLight } from '../../summarise/lite-local-summariser';
import type { LocalModel } from '../../summarise/models/local-model';
import type { ChatMessage } from '../../summarise/prompt-rules';
import { type LanguageModel, loadLanguageModel } from '../../summarise/runner/language-model';
import { loadOptions } from '../../summarise/runner/runtime-options';
import { childModule } from '../../tests/child-module';
import type { Answered, Asked } from './bare-model';
import { type Extent, type Figure, measureAlternately, timed } from './measure';

const MODEL = join('tests', 'models', 'notes', 'test-notes.gguf');
const WORKER = join('build', 'main', 'summarise', 'runner', 'model-worker.js');
const PEOPLE = ['Dana', 'Omar', 'Priya', 'Tom', 'Alice'];
const TASKS = ['send the budget report', 'review the contract', 'call the customer', 'update the website'];
const DAYS = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday'];

const pick = (list: string[], i: number) => list[i % list.length];
const meeting = (lines: number) =>
  Array.from({ length: lines }, (_, i) => {
    const said = i % 3 ? 'That is good, thank you, and the team is ready for it.' : `I will ${pick(TASKS, i / 3)}`;
    return `[${i}:00] ${pick(PEOPLE, i)}: ${said}${i % 3 ? '' : ` by ${pick(DAYS, i)}.`}`;
  }).join('\n');

async function bareModel() {
  const module = await childModule(join('tools', 'bench', 'bare-model.ts'));
  const child = fork(module.path, [MODEL]);
  await once(child, 'message');
  return {
    async answer(prompts: Asked[]): Promise<Answered> {
      child.send(prompts);
      const [answered] = await once(child, 'message');
      return answered;
    },
    end() {
      child.disconnect();
      module.remove();
    },
  };
}

/**
 * Compares the program with the bare model. What the program does around the model must not be noticeable: it should
 * write as many tokens per second as the model alone.
 */
export async function measureModel({ brief }: Extent): Promise<Figure[]> {
  const environment = { ...process.env, TAVLO_LITE_GPU_LAYERS: '0' };
  const options = loadOptions({ contextTokens: 2048 } as LocalModel, MODEL, { threads: 1, environment });
  const model = (await loadLanguageModel(options, undefined, WORKER)) as LanguageModel;
  const bare = await bareModel();
  const log = console.info;
  console.info = () => {};
  try {
    let prompts: Asked[] = [];
    let replies: string[] = [];
    const runner = Object.assign(
      async (messages: ChatMessage[], options: { maxTokens: number }) => {
        prompts.push({ messages, maxTokens: options.maxTokens });
        const reply = await model.run(messages, options);
        replies.push(reply);
        return reply;
      },
      { countTokens: model.countTokens, info: model.info },
    );
    const transcript = meeting(brief ? 60 : 200);
    const meta = { startedAt: new Date(2026, 0, 7, 9), attendees: PEOPLE, ownerName: PEOPLE[0] };
    const speeds = await measureAlternately(
      brief ? 3 : 9,
      async () => {
        [prompts, replies] = [[], []];
        const ms = await timed(() => summariseLight({ transcript, meta, runner }, { collapseLoopedSpeech }));
        return ((await model.countTokens(replies.join('\n'))) / ms) * 1000;
      },
      async () => {
        const { ms, tokens } = await bare.answer(prompts);
        return (tokens / ms) * 1000;
      },
    );
    return [
      {
        name: 'On-device model while it writes notes (bare model)',
        ...speeds,
        unit: 'tokens/s',
        aim: '98 % of the bare model',
      },
    ];
  } finally {
    console.info = log;
    bare.end();
    await model.free();
  }
}
