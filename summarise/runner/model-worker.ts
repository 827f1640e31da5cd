/**
 * The process of the language model. The program itself never loads the model, so a native crash or a lack of memory
 * doesn't affect recordings.
 */

import type { ChatWrapper, Llama, LlamaContextSequence, LlamaGrammar, LlamaModel, LlamaOptions } from 'node-llama-cpp';
import { answerParent, sendToParent } from './model-answers';
import type { LoadOptions, Prompt, Questions } from './model-messages';
import type { RunnerInfo } from './model-runner';

type Library = typeof import('node-llama-cpp');

/**
 * What `load` leaves behind for the later requests. With `'auto'`, the library chooses the chat
 * wrapper itself.
 */
type Loaded = {
  library: Library;
  llama: Llama;
  model: LlamaModel;
  options: LoadOptions;
  chatWrapper: 'auto' | ChatWrapper;
};

type Sequence = { own: LlamaContextSequence /** Settles when it isn't in use. */; idle: Promise<unknown> };

/**
 * Set by `load` and read by `prepare`, `run` and `countTokens`, so the parent must have the answer
 * to `load` before it asks for these.
 */
let loaded: Loaded;
let sequences: Sequence[] = [];
/**
 * Holds promises rather than finished grammars, so two prompts with the same schema share one even
 * while it is being created.
 */
const grammars = new Map<string, Promise<LlamaGrammar>>();
/**
 * The open answers by request id. An entry exists from the call of `run` until its reply settles,
 * so a prompt that still waits for its sequence can be aborted too.
 */
const running = new Map<number, AbortController>();

/**
 * Returns null if the library can't be imported or has no binary for this machine, as it may
 * neither build nor download one here. Other errors are thrown and reach the parent as a failed
 * request.
 */
async function open({ gpu, threads }: LoadOptions): Promise<{ library: Library; llama: Llama } | null> {
  const library = await import('node-llama-cpp').catch(() => null);
  if (!library) return null;
  const logLevel = library.LlamaLogLevel.error;
  const options: LlamaOptions = { gpu, maxThreads: threads, build: 'never', skipDownload: true, logLevel };
  try {
    return { library, llama: await library.getLlama(options) };
  } catch (error) {
    if (error instanceof library.NoBinaryFoundError) return null;
    throw error;
  }
}

/**
 * Loads only the weights. The context, which needs memory of its own, is created later by
 * `prepare`.
 */
async function load(options: LoadOptions): Promise<RunnerInfo | null> {
  const runtime = await open(options);
  if (!runtime) return null;
  const { library, llama } = runtime;
  const model = await llama.loadModel({ modelPath: options.modelPath, ...options.model });
  loaded = { library, llama, model, options, chatWrapper: 'auto' };
  if (options.ownChatTemplate) loaded.chatWrapper = templateOf(loaded);
  const { wrapperName, settings } = library.resolveChatWrapper(model);
  return {
    gpuLayers: model.gpuLayers,
    flashAttention: model.defaultContextFlashAttention,
    chatTemplate: wrapperName,
    systemRole: settings.supportsSystemMessages ?? null,
    contextTokens: options.contextTokens,
  };
}

/**
 * With the fallback turned off, a broken template in the model's file throws here instead of being
 * replaced silently. It is then logged, and the library chooses a wrapper.
 */
function templateOf({ library, model }: Loaded): 'auto' | ChatWrapper {
  try {
    return library.resolveChatWrapper(model, { type: 'jinjaTemplate', fallbackToOtherWrappersOnJinjaError: false });
  } catch (error) {
    console.warn('tavlo: chat wrapper resolve failed', error instanceof Error ? error.message : error);
    return 'auto';
  }
}

async function prepare(): Promise<null> {
  const { model, options } = loaded;
  const context = await model.createContext({
    contextSize: options.contextTokens,
    sequences: options.sequences,
    batchSize: options.batchSize,
    flashAttention: options.flashAttention,
    threads: options.threads,
  });
  // `idle` begins as a resolved promise, so the first prompt of a sequence needn't wait.
  sequences = Array.from({ length: options.sequences }, () => ({
    own: context.getSequence(),
    idle: Promise.resolve(),
  }));
  return null;
}

function grammarFor(schema: object): Promise<LlamaGrammar> {
  const key = JSON.stringify(schema);
  const grammar = grammars.get(key) ?? loaded.llama.createGrammarForJsonSchema(schema as never);
  grammars.set(key, grammar);
  return grammar;
}

/**
 * Prompts for the same sequence are written one after another, those for different sequences can
 * overlap. Before `prepare`, the list is empty and every index is refused.
 */
async function run(prompt: Prompt, id: number): Promise<string> {
  const sequence = sequences[prompt.sequence];
  if (!sequence) throw new Error(`There is no sequence ${prompt.sequence}.`);
  const abort = new AbortController();
  running.set(id, abort);
  // The previous answer may have been cancelled, but may still be running.
  const reply = sequence.idle.then(() => write(prompt, sequence.own, abort.signal, id));
  // Swallows the error for the queue only. The caller still gets it from `reply`, but the next
  // prompt on this sequence must run even if this one failed or was cancelled.
  sequence.idle = reply.catch(() => {});
  return reply.finally(() => running.delete(id));
}

async function write(prompt: Prompt, contextSequence: LlamaContextSequence, signal: AbortSignal, id: number) {
  const { library, chatWrapper } = loaded;
  const { messages, schema, maxTokens, streams, ...options } = prompt;
  // The request may have been cancelled while it waited for its turn.
  signal.throwIfAborted();
  // The sequence is reused, so without this, text of the previous prompt would remain in its
  // context.
  await contextSequence.clearHistory();
  // Only the first system message counts. All user messages are joined into one turn, and messages
  // with other roles are not passed on.
  const system = messages.find(({ role }) => role === 'system')?.content ?? '';
  const user = messages.filter(({ role }) => role === 'user').map(({ content }) => content);
  const session = new library.LlamaChatSession({
    contextSequence,
    chatWrapper,
    systemPrompt: system || undefined,
    // Without this, the system prompt would be silently dropped for models that have no such role.
    forceAddSystemPrompt: true,
    autoDisposeSequence: false,
  });
  try {
    const text = user.join('\n\n');
    // Must come before `prompt`. The session's history already contains the system prompt, so that
    // is counted as well.
    requireRoom(session.chatWrapper, [...session.getChatHistory(), { type: 'user', text }], maxTokens);
    return await session.prompt(text, {
      ...options,
      maxTokens,
      signal,
      grammar: schema && (await grammarFor(schema)),
      onTextChunk: streams ? (text) => sendToParent({ id, text }) : undefined,
    });
  } finally {
    // Disposes of the session but keeps the sequence, which the next prompt needs.
    session.dispose({ disposeSequence: false });
  }
}

/** Throws if prompt and answer don't fit the context. The library would cut them off without an error. */
function requireRoom(
  wrapper: ChatWrapper,
  chatHistory: Parameters<ChatWrapper['generateContextState']>[0]['chatHistory'],
  maxTokens: number,
) {
  // The empty answer at the end makes the wrapper add the markers that open a reply, so they are
  // counted too.
  const { contextText } = wrapper.generateContextState({
    chatHistory: [...chatHistory, { type: 'model', response: [] }],
  });
  // Counts the text as the template renders it, not the bare messages. With a context of 4096
  // tokens and 1000 for the answer, a prompt of 3096 tokens still fits, and one of 3097 throws.
  const tokens = contextText.tokenize(loaded.model.tokenizer).length;
  const { contextTokens } = loaded.options;
  if (tokens + maxTokens <= contextTokens) return;
  throw new Error(`too long prompt: ${tokens} and ${maxTokens} tokens for the answer, with room for ${contextTokens}`);
}

// Starts listening once everything above is defined. An abort for an answer that has already
// settled finds no entry and does nothing.
answerParent<Questions>(
  'Tavlo-Notes',
  { load, prepare, countTokens: async (text) => loaded.model.tokenize(text).length, run },
  (id) => running.get(id)?.abort(),
);
