/**
 * Failures that windows act upon. Only the sentence of an error crosses the bridge, so whoever throws one of these takes
 * it from here, `userError(...told.shareCancelled)`, and a window finds its code again with `failureCode`.
 */
export const told = {
  signInCancelled: ['SIGN_IN_CANCELLED', 'Sign-in was cancelled.'],
  slackSignInCancelled: ['SIGN_IN_CANCELLED', 'Slack sign-in was cancelled.'],
  signInSuperseded: ['SIGN_IN_SUPERSEDED', 'Sign-in was restarted.'],
  shareCancelled: ['SHARE_CANCELLED', 'Sharing was cancelled.'],
  updateCheckFailed: ['UPDATE_CHECK_FAILED', 'Could not check for updates.'],
  recordingEmpty: ['RECORDING_EMPTY', 'Recording file was empty. Nothing was captured - try again.'],
  recordingNotWritten: [
    'RECORDING_NOT_WRITTEN',
    'Make room on the disk before you quit Tavlo: the end of this recording is only in memory.',
  ],
  recordingMissing: ['RECORDING_MISSING', 'Recording file is missing. Nothing was captured.'],
  libraryAway: ['LIBRARY_AWAY', 'Connect the drive of your library and try again.'],
} satisfies Record<string, [code: string, sentence: string]>;

export const codeOfSentence = (sentence: string) => Object.values(told).find(([, own]) => own === sentence)?.[0];
