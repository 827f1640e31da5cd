/** Whether the console shows how live transcription and the writing of notes go, private texts included. */
export const isProfilingLive = (environment: Record<string, string | undefined> = process.env) =>
  ['1', 'true', 'yes'].includes(environment.TAVLO_LIVE_PROFILE?.toLowerCase() ?? '');
