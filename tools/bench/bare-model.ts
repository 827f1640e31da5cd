/** Asks a language model in the simplest way, in a separate process. `model.ts` compares the program with it. */

import { constants, setPriority } from 'node:os';
import type { ChatMessage } from '../../summarise/prompt-rules';

export type Asked = { messages: ChatMessage[]; maxTokens: number };
export type Answered = { ms: number; tokens: number };

async function run(modelPath: string) {
  const { getLlama, LlamaChatSession } = await import('node-llama-cpp');
  const llama = await getLlama({ gpu: false, build: 'never', skipDownload: true, maxThreads: 1 });
  const model = await llama.loadModel({ modelPath });
  const context = await model.createContext({ contextSize: 2048, batchSize: 128, flashAttention: true, threads: 1 });
  const contextSequence = context.getSequence();

  process.on('message', async (prompts: Asked[]) => {
    const began = performance.now();
    let tokens = 0;
    for (const { messages, maxTokens } of prompts) {
      const [system, user] = messages;
      await contextSequence.clearHistory();
      const session = new LlamaChatSession({
        contextSequence,
        systemPrompt: system?.content,
        forceAddSystemPrompt: true,
      });
      const repeatPenalty = { penalty: 1.15, lastTokens: 64, penalizeNewLine: false };
      const reply = await session.prompt(user?.content ?? '', { maxTokens, temperature: 0.2, repeatPenalty });
      tokens += model.tokenize(reply).length;
      session.dispose({ disposeSequence: false });
    }
    process.send?.({ ms: performance.now() - began, tokens } satisfies Answered);
  });
  process.send?.('ready');
}

// The program's own model runs with the same priority.
setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
process.on('disconnect', () => process.exit());
void run(process.argv[2] ?? '');
