/**
 * Errors that windows react to. Only the message of an error reaches a window, so the main process throws these with
 * `userError(...told.shareCancelled)`, and a window gets the code back with `failureCode`.
 */
export const told = {
  signInCancelled: ['SIGN_IN_CANCELLED', 'Sign-in was cancelled.'],
  slackSignInCancelled: ['SIGN_IN_CANCELLED', 'Slack sign-in was cancelled.'],
  signInSuperseded: ['SIGN_IN_SUPERSEDED', 'Sign-in was restarted.'],
  slackSignInSuperseded: ['SIGN_IN_SUPERSEDED', 'Slack sign-in was restarted.'],
  approvalNeeded: [
    'APPROVAL_NEEDED',
    'Not connected. If Microsoft says that an administrator has to approve Tavlo, ask yours, then connect again.',
  ],
  shareCancelled: ['SHARE_CANCELLED', 'Sharing was cancelled.'],
  updateCheckFailed: ['UPDATE_CHECK_FAILED', 'Could not check for updates.'],
  recordingEmpty: ['RECORDING_EMPTY', 'Recording file was empty. Nothing was captured - try again.'],
  recordingNotWritten: [
    'RECORDING_NOT_WRITTEN',
    'Make room on the disk before you quit Tavlo: the end of this recording is only in memory.',
  ],
  recordingMissing: ['RECORDING_MISSING', 'Recording file is missing. Nothing was captured.'],
  modelNotDownloaded: ['MODEL_NOT_DOWNLOADED', 'Could not download on-device AI.'],
  searchModelNotDownloaded: ['SEARCH_MODEL_NOT_DOWNLOADED', 'Could not download the search model.'],
  libraryAway: ['LIBRARY_AWAY', 'Connect the drive of your library and try again.'],
} satisfies Record<string, [code: string, sentence: string]>;

const NO_ROOM = ['Not enough free disk space for this download (needs about ', ').'] as const;

/** Another error that windows react to. They take the size from its sentence. */
export const noRoomFor = (size: string): [code: string, sentence: string] => ['NO_ROOM', NO_ROOM.join(size)];
export const sizeWithoutRoom = (sentence: string) =>
  sentence.startsWith(NO_ROOM[0]) ? sentence.slice(NO_ROOM[0].length, -NO_ROOM[1].length) : null;

export const codeOfSentence = (sentence: string) => Object.values(told).find(([, own]) => own === sentence)?.[0];
