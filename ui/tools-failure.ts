/** Why the transcription tools are missing. Explains a transcription that fails later. */
let latest = '';

export function rememberToolsFailure(message: string | null | undefined) {
  latest = message?.trim() ?? '';
}

export const lastToolsFailure = () => latest;
