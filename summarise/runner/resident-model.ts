import { once } from 'node:events';
import { createSerialQueue } from '../../core/serial-queue';
import { codeOf, userError } from '../../core/user-error';
import type { ChatMessage } from '../prompt-rules';
import type { LanguageModel } from './language-model';
import {
  MODEL_BUSY,
  MODEL_LOAD_SLOW,
  type ModelRunner,
  type Patience,
  type RunOptions,
  withinTimeLimit,
} from './model-runner';

const LOAD_TIMEOUT_MS = 90_000;
const MINUTE_MS = 60_000;

type Loading<Model> = {
  model: Model;
  result: Promise<Resident<Model> | null>;
  abort: AbortController;
  callers: number;
  /** Set if the model is loaded in advance. Then loading continues without callers. */
  isAhead: boolean;
  isOutdated: boolean;
};

type Resident<Model> = {
  model: Model;
  language: LanguageModel;
  uses: number;
  /** Set if the model must be unloaded as soon as nobody uses it. */
  isOutdated: boolean;
  isFreed: boolean;
  timer?: NodeJS.Timeout;
};

type Outside<Model> = {
  /** Returns null if this machine can't run language models. */
  load: (model: Model, signal: AbortSignal) => Promise<LanguageModel | null>;
  /** Returns how long an unused model stays in memory. Null for no limit. */
  idleMs: () => number | null;
  /** Tells whether a recording needs the memory, and waits for its end. */
  recording: { needsMemory: () => boolean; whenOver: () => Promise<unknown> };
};

/** Keeps one language model in memory, because loading it takes long. Never loads two at the same time. */
export function createResidentModel<Model extends { id: string }>({ load, idleMs, recording }: Outside<Model>) {
  const inTurn = createSerialQueue();
  let resident: Resident<Model> | null = null;
  let loading: Loading<Model> | null = null;

  // --- Loading and unloading ---

  function startLoading(model: Model): Loading<Model> {
    const abort = new AbortController();
    const mine: Loading<Model> = {
      model,
      abort,
      callers: 0,
      isAhead: false,
      isOutdated: false,
      result: inTurn(() => loadAlone(mine)).finally(() => {
        if (loading === mine) loading = null;
      }),
    };
    mine.result.catch(() => {});
    loading = mine;
    return mine;
  }

  async function loadAlone(mine: Loading<Model>): Promise<Resident<Model> | null> {
    const { model, abort } = mine;
    abort.signal.throwIfAborted();
    if (resident) {
      const { ended } = resident.language;
      void release(resident);
      await Promise.race([ended, once(abort.signal, 'abort')]);
    }
    abort.signal.throwIfAborted();
    const language = await load(model, abort.signal);
    if (!language) return null;
    const { isOutdated } = mine;
    const loaded: Resident<Model> = { model, language, uses: 0, isOutdated, isFreed: false };
    resident = loaded;
    void language.ended.then(() => forget(loaded));
    unloadWhenIdle(loaded);
    return loaded;
  }

  function forget(entry: Resident<Model>) {
    clearTimeout(entry.timer);
    entry.isFreed = true;
    if (resident === entry) resident = null;
  }

  async function free(entry: Resident<Model>) {
    forget(entry);
    await entry.language.free();
  }

  /**
   * Starts the timer that unloads a model if nobody uses it. One that became outdated while it was loading stays for a
   * minute, so that its callers can still use it.
   */
  function unloadWhenIdle(entry: Resident<Model>) {
    const limitMs = entry.isOutdated ? MINUTE_MS : idleMs();
    if (limitMs !== null) entry.timer = setTimeout(free, limitMs, entry).unref();
  }

  /** Unloads the model as soon as nobody uses it. If it is in use, resolves without waiting for that. */
  async function release(entry: Resident<Model>) {
    entry.isOutdated = true;
    if (!entry.uses) await free(entry);
  }

  async function dispose() {
    if (loading) {
      loading.isOutdated = true;
      if (!loading.callers) giveUp(loading);
    }
    if (resident) await release(resident);
  }

  const giveUp = ({ abort }: Loading<Model>) => abort.abort(userError('MODEL_TAKEN', MODEL_BUSY));
  const loadingOf = (id: string) => (loading?.model.id === id && !loading.abort.signal.aborted ? loading : null);

  // --- Using the model ---

  /**
   * Returns the model in memory, and loads it if necessary. Callers share the same load, but each has its own limit.
   */
  async function ready(model: Model, patience: Patience): Promise<Resident<Model> | null> {
    patience.signal?.throwIfAborted();
    if (recording.needsMemory()) await withinTimeLimit(recording.whenOver(), patience, MODEL_BUSY);
    if (resident?.model.id === model.id) return resident;
    const mine = loadingOf(model.id) ?? startLoading(model);
    mine.callers += 1;
    try {
      return await withinTimeLimit(mine.result, patience, MODEL_LOAD_SLOW);
    } finally {
      mine.callers -= 1;
      // Has no effect if the model is already loaded.
      if (!mine.callers && !mine.isAhead) giveUp(mine);
    }
  }

  async function use<Result>(model: Model, patience: Patience, work: (language: LanguageModel) => Promise<Result>) {
    let entry = await ready(model, patience);
    // The model may have been unloaded just after it was loaded.
    while (entry?.isFreed) entry = await ready(model, patience);
    if (!entry) throw new Error('There is nothing here to run a language model with.');
    clearTimeout(entry.timer);
    entry.uses += 1;
    try {
      return await work(entry.language);
    } finally {
      entry.uses -= 1;
      if (!entry.uses && !entry.isFreed) {
        if (entry.isOutdated) await free(entry);
        else unloadWhenIdle(entry);
      }
    }
  }

  /**
   * Repeats work that was interrupted because a recording needed the memory, or because the process hung with another
   * request and was ended.
   */
  async function patiently<Result>(work: () => Promise<Result>): Promise<Result> {
    for (;;) {
      try {
        return await work();
      } catch (error) {
        if (codeOf(error) !== 'MODEL_TAKEN') throw error;
      }
    }
  }

  const isLoaded = (id: string) => resident?.model.id === id || loadingOf(id) !== null;

  return {
    /**
     * Returns null if this machine can't run language models. The limit only applies to loading the model. The signal
     * cancels everything that the runner is asked.
     */
    async runnerFor(model: Model, { limitMs = LOAD_TIMEOUT_MS, signal }: Patience = {}): Promise<ModelRunner | null> {
      const entry = await ready(model, { limitMs, signal });
      if (!entry) return null;
      const { sequences, info } = entry.language;
      const run = (messages: readonly ChatMessage[], options: RunOptions = {}) => {
        const forModel = { limitMs: options.acquireTimeoutMs, signal };
        return patiently(() => use(model, forModel, (language) => language.run(messages, { signal, ...options })));
      };
      const countTokens = (text: string) =>
        patiently(() => use(model, { signal }, (language) => language.countTokens(text, { signal })));
      const during = <Result>(work: () => Promise<Result>) => use(model, { signal }, work);
      return Object.assign(run, { sequences, info, countTokens, during });
    },

    /** Loads the model before anybody needs it. */
    async loadAhead(model: Model): Promise<void> {
      if (recording.needsMemory() || isLoaded(model.id)) return;
      const mine = startLoading(model);
      mine.isAhead = true;
      await withinTimeLimit(mine.result, { limitMs: LOAD_TIMEOUT_MS }, MODEL_LOAD_SLOW).finally(() => {
        mine.isAhead = false;
        if (!mine.callers) giveUp(mine);
      });
    },

    isLoaded,
    /** Returns the model in use. No other one can be loaded until it is free. */
    modelAtWork: () => (resident?.uses ? resident.model : null),
    dispose,

    /** Called when a recording begins. If the recording needs the memory, even a model in use is unloaded. */
    async makeRoom() {
      const inTheWay = resident;
      await dispose();
      if (!recording.needsMemory()) return;
      if (loading) giveUp(loading);
      if (inTheWay && !inTheWay.isFreed) await free(inTheWay);
    },
  };
}
