/** Why the transcription tools are missing, for whoever has to explain a failed transcription later. */
let latest = '';

export function rememberToolsFailure(message: string | null | undefined) {
  latest = message?.trim() ?? '';
}

export const lastToolsFailure = () => latest;
