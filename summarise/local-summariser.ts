import * as litePipeline from '../core/lite-pipeline';
import { type ChunkedRequest, type ChunkedSummary, summariseInChunks } from './chunked-notes/summarise-in-chunks';
import { type LiteSummary, summariseLight } from './lite-notes/summarise-light';
import type { ModelRunner } from './runner/model-runner';

export type LocalSummaryRequest = ChunkedRequest & {
  runner: ModelRunner;
  /** The id of the model, which is stored with the notes. */
  modelId?: string;
};

type LocalSummary = LiteSummary | (ChunkedSummary & { model: string | null });

/**
 * Writes the notes, title and tags of a recording or meeting on this machine. On the lite tier, this may reject with
 * the code `LIGHT_SUMMARY_REJECTED`, and starts from the beginning after a restart.
 */
export function summarise(
  { modelId, ...request }: LocalSummaryRequest,
  outside: Parameters<typeof summariseLight>[1],
): Promise<LocalSummary> {
  const { runner, onProgress } = request;
  return runner.during(async () => {
    if (!litePipeline.enabled()) return { ...(await summariseInChunks(request)), model: modelId ?? null };
    const summary = await summariseLight({ ...request, modelId }, outside);
    onProgress?.(1);
    return summary;
  });
}
