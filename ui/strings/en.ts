/**
 * Every text of the interface in English, the language that the others fall back on.
 *
 * For translators
 * - Tone: a calm, capable colleague. Short everyday words, no exclamation marks, no blame when something fails.
 *   Address the user the way good desktop software does in your language, and stay with it.
 * - Words in braces, such as {name}, are filled in while the app runs. Keep them letter for letter, place them where
 *   your grammar wants them, and word the sentence so that it holds for any name and any number ("Screenshots: {count}").
 * - Buttons say in a word or two what they do. Progress texts end in "…", whole sentences in a full stop.
 * - Recording and saving need two different verbs: here both happen all the time.
 * - Product names, "Tavlo AI", key names (Ctrl, Cmd) and terms a service shows in English only stay as they are.
 *
 * What the words mean here
 * - recording: anything recorded, on the screen or in a meeting. To record is never to save a file.
 * - capture: a recording of the screen; as a button, to make one. "Captures" is the page that lists them.
 * - take: the one recording at hand, while it runs or just after.
 * - screenshot: a still picture. Keep it apart from "capture".
 * - bar: the small controls on the screen while something is recorded.
 * - transcript, notes, summary: what was said, what the user typed, what the AI wrote.
 * - narration: the user's voice, added to a finished video.
 * - workspace: the space in Tavlo that a team shares. organisation: the company that the team belongs to.
 * - catalogue: the database of titles, tags and transcripts. records: its entries.
 * - bucket: online file storage of the S3 kind.
 * - Ask: the questions that a user puts to all of their meetings.
 */
export const en = {
  // Every window
  meeting: 'Meeting',
  back: 'Back',
  on: 'On',
  off: 'Off',
  transcribing: 'Transcribing…',
  openDesktopApp: 'Open Tavlo from the desktop app, not a browser tab.',
  paused: 'Paused',
  transcribe: 'Transcribe',
  recordingsStayLocal: 'Recordings now stay on this device. Tavlo no longer uploads them when you save.',
  copiesStay: 'Copies already in {where} stay there.',
  bucketShareOnly: 'That bucket is only used when you create a share link.',
  // Takes the place of {where} above.
  yourOwnBucket: 'your own bucket',
  yourOwnBucketNamed: 'your own bucket “{bucket}”',

  // Main window
  captures: 'Captures',
  meetings: 'Meetings',
  capture: 'Capture',
  recordMeeting: 'Record meeting',
  recording: 'Recording',
  notRecording: 'Not recording',
  showBar: 'Show bar',
  showProgress: 'Show progress',
  sync: 'Sync',
  syncTitle: 'Push existing records to the cloud',
  settings: 'Settings',
  searchRecordings: 'Search recordings',
  noKeyringNotice: "No system keyring found, so you'll need to sign in each time you open Tavlo.",
  lockedKeyringNotice:
    "Your computer's keyring is locked, so Tavlo can't remember your sign-in. Unlock it to stay signed in.",
  keyOnlyHere:
    "Only this computer can open what you record on it. If its keyring is lost, so are these recordings. Recover your account's key here once to be safe.",
  ok: 'OK',
  listView: 'List view',
  gridView: 'Grid view',
  pushedOne: 'Pushed {count} record to the cloud.',
  pushedMany: 'Pushed {count} records to the cloud.',
  nothingToPush: 'Nothing new to push. Existing records are already in the cloud.',
  pageFailed: 'This page could not be shown.',
  couldNotPush: 'Could not push records to the cloud.',
  couldNotDismiss: 'Could not dismiss the notice.',
  couldNotStartMeetingRecording: 'Could not start meeting recording.',
  meetingAskTab: 'Ask',
  meetingProcessingButton: 'Processing…',

  // A meeting being finished
  writingNotes: 'Processing…',
  meetingEnhancingTranscript: 'Enhancing transcript from recording…',
  meetingIdentifyingSpeakers: 'Identifying speakers…',
  meetingGeneratingSummary: 'Generating summary and title…',
  meetingProcessingRow: 'Processing this meeting…',

  // Signing in, and a library of another account
  signIn: 'Sign in',
  createAccount: 'Create account',
  signOut: 'Sign out',
  signInConfigure: 'Set SUPABASE_URL and SUPABASE_ANON_KEY to enable sign-in.',
  addAccount: 'Add account',
  switchAccount: 'Switch account',
  waitingAuth: 'Waiting for auth confirmation…',
  signInAfterRecording: 'A recording is still running. Another account opens as soon as it is saved.',
  noBrowserOpened: 'No browser could be opened. Copy this address into one on this computer:',
  accountActionFailed: 'Account action failed.',
  cancel: 'Cancel',
  signInWelcome: 'Welcome',
  libraryMismatchTitle: 'These recordings belong to another account',
  libraryMismatchBody:
    'This computer already has encrypted recordings for a different Tavlo account. Sign in with that account to open them, or continue here with a separate library.',
  libraryMismatchContinue: 'Use a separate library',

  // Workspaces and invites
  workspace: 'Workspace',
  selectWorkspace: 'Select workspace',
  email: 'Email',
  sending: 'Sending…',
  invite: 'Invite',
  inviteMember: 'Invite member',
  noWorkspaces: 'No workspaces yet.',
  inviteFailed: 'Invite failed.',
  workspaceInviteTitle: 'Invite to this workspace',
  switchWorkspace: 'Switch workspace',
  switchWorkspaceCurrent: 'Switch workspace, current {name}',

  // Offers of better models
  higherModelOffer: 'This computer can run a larger model for better summaries offline ({size}). Want it?',
  higherModelYes: 'Yes',
  higherModelNo: 'No thanks',
  higherModelDownloading: 'Downloading the higher-quality model… {percent}%',
  higherModelFailed: 'The higher-quality model could not be downloaded. Tavlo will keep using the current model.',
  tavloAiTurnOn: 'Turn on Tavlo AI',
  localAiFailedAction: 'Try Tavlo AI',
  localAiFailedDismiss: 'Dismiss',
  localAiOff:
    'Tavlo AI is off, so this summary could not be written. Turn on Tavlo AI in Settings. Nothing was sent anywhere.',
  localAiFailed: "The on-device model couldn't finish this summary. Nothing was sent to Tavlo AI.",
  localAiBothFailed: 'Neither Tavlo AI nor the on-device model could finish this summary. Try again later.',
  fastAi: 'Fast Tavlo AI',
  accurateAi: 'Accurate Tavlo AI',
  onDeviceDownloading: 'Downloading {name}: {percent}%',
  onDeviceWifi: 'Downloads wait for Wi-Fi.',
  onDeviceBattery: 'Downloads wait until the battery is above 20%.',
  onDeviceFailed:
    'The model could not be downloaded. Check your connection and try again: the download goes on where it stopped.',
  onDeviceNoRoom: 'Not enough free disk space for this download (needs about {size}).',

  // Settings
  language: 'Language',
  languageHelp: 'Choose the language for Tavlo. Arabic uses right-to-left layout.',
  account: 'Account',
  // After saving, and in the empty field of a secret that is already stored.
  saved: 'Saved.',
  general: 'General',
  miscellaneous: 'Miscellaneous',
  appearance: 'Appearance',
  appearanceHelp: 'Dark mode dims the app chrome. Recordings stay the same.',
  light: 'Light',
  dark: 'Dark',
  save: 'Save',
  connected: 'Connected',
  connectedAs: 'Connected as {name}',
  connect: 'Connect',
  waiting: 'Waiting…',
  connectApps: 'Connect apps',
  connectAppsHelp: 'Link calendars, chat, and AI for meetings and summaries.',
  slackInfo: 'Share notes as you on this PC',
  redirect: 'Redirect',
  slackRedirectHelp:
    'The Tavlo app uses Add to Slack only. Slack never sends a client secret to your browser, so Tavlo finishes sign-in using cloud exchange or a saved app secret below.',
  slackPending:
    'Slack already approved Tavlo. Click Add to Slack again, or paste the full redirect URL from your browser below.',
  redirectUrl: 'Redirect URL',
  clientId: 'Client ID',
  clientSecret: 'Client secret',
  savedValue: 'Saved',
  required: 'Required',
  useUrl: 'Use URL',
  disconnect: 'Disconnect',
  googleCalendar: 'Google Calendar',
  googleCalendarInfo: 'Meetings and Meet links',
  microsoftTeams: 'Microsoft Teams',
  teamsInfo: 'Outlook calendar and Teams links',
  chatgptInfo: 'API key and model for meeting summaries',
  openaiHelp: 'Uses the OpenAI chat completions API for summaries.',
  apiKey: 'API key',
  claudeInfo: 'API key for meeting summaries',
  claudeHelp: 'OpenAI-compatible Anthropic endpoint for summaries.',
  cursorInfo: 'API key for Cursor agent features',
  // Followed by the link "Cursor → Integrations" and a full stop.
  cursorKeyHelp: 'Create a key in',
  cursorIntegrations: 'Cursor → Integrations',
  syncToCloud: 'Sync to cloud',
  syncHelp:
    'Recordings stay on this device. Titles, tags and transcripts sync to a PostgreSQL catalogue. No video is uploaded.',
  catalogue: 'Catalogue',
  catalogueHelp: 'Shared Postgres catalogue for titles, tags, and transcripts.',
  postgresUrl: 'Postgres URL',
  saveAndTest: 'Save and test',
  startDocker: 'Start with Docker',
  dockerUp: 'Docker Postgres is up.',
  meetingsHelp:
    'When a calendar meeting is underway or Zoom, Teams, Meet, Webex, or a WhatsApp call is open, Tavlo shows a system notification asking you to start recording.',
  detectMeetings: 'Detect meetings',
  windowsHidden:
    'Your desktop (Wayland) hides the windows of most programs: calls without a calendar event are often not noticed.',
  offlineTitle: 'Local AI Summaries',
  workOffline: 'Work offline',
  workOfflineHelp:
    "Run everything on this computer. Tavlo won't call any online AI service. (Default if no internet connection)",
  orgInstructionsBaseNear:
    "Your organisation's main instructions are close to the size limit for local summaries. Keep them short so summaries stay quick.",
  orgInstructionsBaseOver:
    "Your organisation's main instructions are too long for local summaries, so the oldest examples and glossary entries are left out. Shorten them so everything fits.",
  orgInstructionsAdditionsFull:
    "Recent additions to your organisation's instructions are nearly full. Fold them into the main instructions to make room.",
  defaultKeep: 'Default keep',
  defaultKeepHelp: 'Tavlo asks once what to keep. After that, these choices apply to every meeting.',
  keepRecording: 'Recording',
  audio: 'Audio',
  transcript: 'Transcript',
  notes: 'Notes',
  summary: 'Summary',
  recordingHelp: 'Capture quality helpers painted into the recording, plus local transcription.',
  videoQuality: 'Video quality',
  // Video quality.
  compact: 'Compact',
  balanced: 'Balanced',
  sharp: 'Sharp',
  compactNote: 'About 9 MB per minute',
  balancedNote: 'About 20 MB per minute',
  sharpNote: 'About 45 MB per minute',
  zoom: 'Zoom',
  zoomSpeed: 'Zoom speed',
  speed: 'Speed',
  // Zoom speed.
  slow: 'Slow',
  normal: 'Normal',
  fast: 'Fast',
  clickCircle: 'Click circle',
  pointerUnknown:
    'Your desktop (Wayland) does not tell where the pointer is, so recordings have no zoom and no click circles.',
  circleColour: 'Circle colour',
  restartApp: 'Restart app',
  quitApp: 'Quit app',
  couldNotSave: 'Could not save settings.',
  secretsNotStored:
    'Other settings were saved. Connection secrets were not stored because this computer cannot encrypt them.',
  sessionOnlySecrets:
    'Signed in for this session only. This computer cannot store secrets securely, so connection secrets were not saved.',
  addGoogleClient: 'Add a Google client ID, then connect.',
  addMicrosoftClient: 'Add a Microsoft client ID, then connect.',
  calendarConnected: 'Connected {name}.',
  calendarConnectedAs: 'Connected {name} as {email}.',
  calendarConnectFailed: 'Calendar connect failed.',
  disconnectedGoogle: 'Disconnected Google Calendar.',
  disconnectedTeams: 'Disconnected Microsoft Teams.',
  signedInSlack: 'Signed in with Slack.',
  slackSignInFailed: 'Could not sign in to Slack.',
  addApiKey: 'Add an API key.',
  pasteCursorKey: 'Paste a Cursor API key, then save.',
  catalogueSyncConnected: 'Catalogue sync connected.',
  postgresFailed: 'Could not connect to Postgres.',
  loadingSettings: 'Loading settings…',
  inviteFriends: 'Invite friends',
  sendToAiHelp:
    "Shares the AI summary and the screenshots from this take. The video and transcript are never shared. Once you open or paste into another AI app, that company's terms and privacy policy apply.",
  sendToAiSettings: 'Send to AI',
  sendToAiDefaultApp: 'Default app',
  sendToAiChatgpt: 'ChatGPT',
  sendToAiClaude: 'Claude',
  sendToAiGrok: 'Grok',
  sendToAiGemini: 'Gemini',
  sendToAiNotAffiliated:
    "ChatGPT, Claude, Grok and Gemini are trademarks of their owners. Tavlo isn't affiliated with or endorsed by them.",
  velmoPersonalisedAdsTitle: 'Personalised ads',
  velmoPersonalisedAdsHelp:
    'When this is on, Tavlo may send one broad topic and a few short topic words from your recent recordings to choose a relevant affiliate ad. Your recordings are never shared with advertisers.',
  velmoPersonalisedAdsToggle: 'Personalised ads',
  openAtLogin: 'Open at login',
  openAtLoginHelp: 'Start Tavlo when you sign in, hidden in the tray or menu bar until you open it.',
  oauthConnectNeedsAdmin: 'Connection setup is managed in the app console. Connect or disconnect your account here.',
  liveTranscriptSourceLabel: 'Live transcript audio',
  liveTranscriptSourceHelp:
    'Mixed includes meeting or video sound from the computer. Microphone only follows your voice in the draft; the saved recording is unchanged.',
  liveTranscriptSourceMixed: 'Microphone and computer audio',
  liveTranscriptSourceMic: 'Microphone only',

  // Settings: account and assistants
  signedIn: 'Signed in',
  checkingAccount: 'Checking account…',
  manageAccount: 'Manage account',
  logOut: 'Log out',
  loggedOut: 'Logged out.',
  accountSwitched: 'Switched account.',
  signInAccountHelp: 'Sign in with your Tavlo website account.',
  close: 'Close',
  manage: 'Manage',
  waitingSlack: 'Waiting for Slack…',
  addToSlack: 'Add to Slack',
  botConnectorTitle: 'Connect to AI assistants',
  botConnectorHelp:
    'When this is on, an assistant you approve can read your summaries, short transcript snippets, and action items. It cannot change or delete anything. Turn it off at any time.',
  botConnectorLocalNote:
    'The library on this computer stays on this computer. That local access is separate and stays available even when this is off.',
  botConnectorOff: 'Off. No assistant can read your cloud recordings through this connection.',
  botConnectorScopeCloud: 'Cloud recordings only',
  botConnectorScopeDevice: 'Also this device',
  botConnectorScopeCloudHelp: 'Only recordings stored in the cloud for your account.',
  botConnectorScopeDeviceHelp:
    'Also include recordings on this device through a signed link you approve. This device does not open a network port.',
  botConnectorApprove: 'Approve an assistant',
  botConnectorClients: 'Approved assistants',
  botConnectorRevoke: 'Remove',
  botConnectorAudit: 'Recent access',
  botConnectorIssued: 'Access token created. Copy it now. It will not be shown again.',
  addBirthMonthYear: 'Add your birth month and year',

  // Settings: AI and its models
  tavloAiSignIn: 'Sign in to see your Tavlo AI usage.',
  searchModelTitle: 'Smarter meeting search',
  searchModelHelp:
    'Ask finds meetings by meaning as well as by keyword. The search model runs on this computer and needs a one-off download of {size}.',
  searchModelDownload: 'Download search model ({size})',
  searchModelDownloading: 'Downloading the search model: {percent}% of {size}',
  searchModelCancel: 'Cancel',
  searchModelReady: 'The search model is downloaded. Searches stay on this computer.',
  searchModelFailed: 'The search model could not be downloaded. Keyword search still works. {error}',
  searchModelRetry: 'Try again',
  searchModelToggle: 'Search by meaning',
  searchModelOfflineNote:
    'Work offline is on. The download comes from Hugging Face; searching afterwards stays on this computer.',
  tavloAiPrivacyTitle: 'Where your AI runs',
  tavloAiLocalDefault:
    'Tavlo AI writes summaries, titles and tags from your transcripts, which are sent to it. Sound and picture stay on this device.',
  tavloAiOffline: 'Work offline is on: summaries are written on this device, and nothing is sent to Tavlo AI.',
  tavloAiLocalOff: 'Tavlo AI is off. Turn it on to summarise. Audio stays on this device. Nothing is sent anywhere.',
  tavloAiOptInTitle: 'Tavlo AI add-on',
  tavloAiOptInRetention: 'Summaries stay on your device. In a team, your organisation keeps them.',
  tavloAiOnSolo: 'Tavlo AI is on because you turned it on.',
  tavloAiOnTeam: "Tavlo AI is on for your team. Your organisation's admin turned it on.",
  tavloAiOptInSaved: 'Tavlo AI settings saved.',
  onDeviceTitle: 'Fast Tavlo AI and Accurate Tavlo AI',
  onDeviceOptionalNote:
    'Optional: this device already has Local AI. Download Fast Tavlo AI or Accurate Tavlo AI for better answers.',
  onDeviceRequiredNote:
    'Download Fast Tavlo AI or Accurate Tavlo AI to write local summaries and answer Ask on this device.',
  onDeviceRecommend: 'Suggested for this device: {name}.',
  // After a model's name.
  onDeviceSuggested: 'suggested',
  onDeviceMeta: 'About {size} to download, about {ram} of memory to run.',
  fastAiHelp: 'Quicker, less accurate.',
  accurateAiHelp: 'Slower, more accurate.',
  onDeviceDisk: 'Uses {size} on disk.',
  onDeviceDelete: 'Delete',
  onDeviceDownload: 'Download {name} ({size})',
  onDeviceOneAtATime: 'Models are downloaded one at a time. Cancel the running download first, or wait for its end.',
  onDeviceBothTitle: 'Download both models?',
  onDeviceBothWarn:
    'Keeping both Fast Tavlo AI and Accurate Tavlo AI uses a lot of storage (about {size} together). Free space now: {free}. Continue?',
  onDeviceBothConfirm: 'Download anyway',
  tavloAiCredits: 'Tavlo AI usage',
  tavloAiMonthUsed: "{percent}% of this month's Tavlo AI used",
  tavloAiUsed: '{percent}% used',
  tavloAiMonthResets: 'Resets on {date}',
  tavloAiLocalUsed: 'On-device Tavlo AI usage this month is included in your meter.',
  tavloAiUnavailable: 'Tavlo AI usage is unavailable.',

  // Settings: hotkeys
  hotkeys: 'Hotkeys',
  hotkeysHelp: 'Shortcuts work while Tavlo is running in the background.',
  hotkeysHelpMac:
    "On Mac, the default Quick capture combo (Cmd+Shift+H) overrides Finder's Go to Home while Tavlo is open.",
  hotkeyQuickCapture: 'Quick capture',
  hotkeyShowBar: 'Show or hide recording bar',
  hotkeyPauseResume: 'Pause or resume',
  hotkeyMeetingScreenshot: 'Meeting screenshot to notes',
  hotkeyOpenTavlo: 'Open Tavlo',
  hotkeyDefault: 'Default',
  hotkeyOff: 'Off',
  // To take down a key combination, not to record the screen.
  hotkeyRecordNew: 'Record new shortcut',
  hotkeyReset: 'Reset to defaults',
  hotkeyClashTavlo: 'This combo is already used by another Tavlo action.',
  hotkeyClashReserved: 'This combo is reserved by the operating system.',
  hotkeyClashInUse: 'In use by another app',
  hotkeyNeedsModifier: 'Add a modifier such as Ctrl, Cmd or Alt.',
  hotkeyListening: 'Press a shortcut…',
  hotkeyPausedHelp:
    'Pause is registered only while a recording is live, so it does not take over the command palette in VS Code or Cursor.',
  hotkeysOnlyInFront: 'Works only while Tavlo is in front.',

  // Settings: phone, updates and about
  privacy: 'Privacy',
  terms: 'Terms',
  changelog: 'Changelog',
  checking: 'Checking…',
  checkUpdates: 'Check for updates',
  latestVersion: "You're already on the latest version.",
  versionAvailable: 'Version {version} is available.',
  downloadUpdate: 'Download update',
  updateCheckFailed: 'Could not check for updates.',
  openSourceCredits: 'Open-source credits',
  receiveFromPhone: 'Receive from phone',
  receiveFromPhoneHelp:
    'Keep the desktop app open on the same Wi-Fi. The phone pairs once with the 6-digit code below.',
  pairCode: 'Pairing code',

  // First steps
  onboardTourCapturesTitle: 'Captures',
  onboardTourCapturesBody: 'Screen recordings land here. Open one to title it and share it.',
  onboardTourMeetingsTitle: 'Meetings',
  onboardTourMeetingsBody: 'Recorded meetings show up here. Open one to see it, analyse it, and action it.',
  onboardTourCaptureTitle: 'Capture a video',
  onboardTourCaptureBody:
    'Capture creates a video. On Meetings, this button records a call. Click Capture to make your first video.',
  onboardSkip: 'Skip for now',
  onboardContinue: 'Continue',
  onboardBack: 'Back',
  onboardStep: 'Step {current} of {total}',
  onboardWelcomeTitle: "Let's get Tavlo ready",
  onboardStart: 'Show me',
  onboardPermissionsTitle: 'Allow recording',
  onboardScreen: 'Screen recording',
  onboardScreenHelp: 'So Tavlo can capture a screen or a window.',
  onboardNeeded: 'Needed to record',
  onboardMic: 'Microphone',
  onboardMicHelp: 'So meetings and voiceovers include your voice.',
  onboardCamera: 'Camera',
  onboardCameraHelp: 'A small face bubble while you record.',
  onboardAllow: 'Allow',
  onboardAllowed: 'Allowed',
  onboardNotYet: 'Not yet',
  onboardNoMic: 'No microphone found. You can record without one.',
  onboardNoCamera: 'No camera found.',
  onboardOpenSettings: 'Open Settings',
  onboardOptional: 'Optional',
  onboardWelcomeBodyDesktop:
    'Allow recording, connect a calendar or chat if you want, then try a first video. Screen and microphone are required. Camera is optional.',
  onboardPermissionsBodyDesktop: 'Screen recording and the microphone are required. Camera is optional.',
  onboardPermissionsLaterDesktop: 'Allow screen recording and the microphone to continue. You can skip the camera.',
  onboardConnectTitle: 'Connect your tools',
  onboardConnectBody:
    'Optional. See meetings from a calendar, or share a video to Slack or Teams. You can do this later in Settings.',
  onboardConnect: 'Connect',
  onboardConnected: 'Connected',
  onboardSetupTitle: 'Screens, windows, and AI',
  onboardSetupScreens:
    'A screen records the whole display. A window records only that window, so you will not see the rest of your screens.',
  onboardSetupAi:
    'Record for AI takes a screenshot every few seconds. You can send the summary and those screenshots to AI, and explain what you did in more detail.',

  // Referral link and credits
  referralLinkTitle: 'Your referral link',
  referralLinkHelp:
    'Share your link with people you know. When one becomes a paying subscriber, you get a reward after 30 days.',
  referralTermsApply: 'Terms apply.',
  referralHowItWorks: 'How it works',
  referralJoined: '{joined} joined',
  referralPaid: '{paid} paid',
  referralCopy: 'Copy link',
  referralCopied: 'Copied',
  referralLinkLoading: 'Loading your referral link…',
  referralLinkError: 'Could not load your referral link.',
  referralLinkOffline: 'Showing your last saved referral link.',
  openSourceCreditsHelp:
    'Libraries and other open-source components included with Tavlo. Licence names and versions come from the build inventory; unverified versions are marked.',
  noCreditsMatch: 'No matching entries.',
  versionUnverified: 'Version unverified from the lockfile.',
  referralSendVia: 'Send via',

  // Library
  delete: 'Delete',
  share: 'Share',
  noRecordingsYet: 'No recordings yet. Click Capture, then pick a screen.',
  noRecordingsMatch: 'No recordings match that search.',
  sharedWithCount: 'Shared with {count}',
  deleteRecording: 'Delete recording',
  deleteRecordingBody: 'Delete {name}? This removes it from this device and revokes its online share link.',
  deletedFromDevice: 'Deleted {name} from this device.',
  onlineLinkRevoked: 'The online link was revoked.',
  onlineLinkLeft: 'The online link could not be revoked yet. Tavlo keeps trying.',
  olderShareLeft: 'An older share had no admin id, so the watch page may stay up until it expires.',
  loading: 'Loading…',
  couldNotRevokeRetry: 'Could not revoke the online share. Retry to try again.',
  fromPhone: 'From phone',

  // Library list
  screenshotsForAi: 'Screenshots for AI',
  noTranscription: 'No transcription yet.',
  captureNotes: 'Capture notes',
  couldNotSaveTags: 'Could not save tags.',
  couldNotSaveTitle: 'Could not save the title.',
  transcriptionFailed: 'Transcription failed.',
  shareToSlack: 'Share to Slack',
  openInEditor: 'Open in Editor',

  // Capture editor
  exporting: 'Exporting…',
  // Followed by a choice of seconds.
  showFor: 'Show for',
  playbackSpeed: 'Playback speed',
  customColor: 'Custom color',
  markerTool: 'Marker tool',
  typeNote: 'Type a note',
  addNotePlaceholder: 'Add a note or action…',
  noNarration: 'No narration yet.',
  screenshots: 'Screenshots',
  noScreenshots: 'No screenshots.',
  transcriptionSaved: 'Transcription saved on this PC.',
  noSpeech: 'No speech found.',
  transcriptionWaits: 'Transcription continues when the current recording ends.',
  couldNotSaveName: 'Could not save the name.',
  couldNotUseMic: 'Could not use the microphone.',
  recordingNarration: 'Recording narration. Use headphones so the mic does not pick up the video.',
  noNarrationCaptured: 'No narration was captured.',
  couldNotSaveNarration: 'Could not save that narration.',
  couldNotRemoveNarration: 'Could not remove that narration.',
  exportHelp: 'Makes a film with your drawings and narration in it, and a Tavlo logo in its corner.',
  exported: 'Exported, with a Tavlo logo in its corner. Sharing it in a chat sends this version.',
  exportedBefore: 'Exported, but you have changed the recording since. To share the changes as well, export it again.',
  exportingAt: 'Exporting {time}',
  recordingMissing: 'The file of this recording is missing.',
  recordingLocked: "This recording is locked. It opens once your computer's keyring is open.",
  recordingNotRecovered:
    'The key to this recording is not on this computer. The recovery brings it here, or says what else opens the recording.',
  recordingDamaged: 'This recording cannot be played. Its file may be damaged.',
  partDamaged: 'A damaged part of this film is left out.',
  couldNotLoadText: 'This text could not be loaded.',
  deleteDrawings: 'Delete all drawings?',
  deleteNarration: 'Delete this narration?',
  showPictureFrom: 'Show the picture from {host}',

  // Tags
  add: 'Add',
  done: 'Done',
  addTags: 'Add tags',
  addTagsHelp: 'Pick existing tags or create a new one.',
  typeTag: 'Type a tag',
  addNamed: 'Add “{name}”',
  noTags: 'No tags yet.',
  suggested: 'Suggested',
  addTagNamed: 'Add tag {name}',
  removeTag: 'Remove tag',
  addATag: 'Add a tag',

  // Notes
  formatting: 'Formatting',
  addNote: 'Add note',
  noteAdded: 'Added to the notes.',

  // Share dialog
  keptOnline: 'Kept online for {days} days, then the watch page expires.',
  drawingsNotSent: 'You have drawn on this film. It is sent and saved without your drawings until you export it.',
  drawingsNotOnline: 'The page shows the film as it was recorded, without your drawings.',
  shareHelp: 'Choose where to send this take, or create an online link.',
  slackDmYou: 'DM someone as you',
  createOnlineLink: 'Create online link',
  saveFile: 'Save as a file',
  saveFileHelp: 'A film for any program, in your Videos folder',
  savedFile: 'Saved in your Videos folder: {name}',
  couldNotSaveFile: 'Could not save the film.',
  uploadBucketHelp: 'Upload to the Tavlo share bucket and copy a URL',
  sendsSlackDm: 'Sends the recording in a Slack DM as you.',
  webmSlack: 'WebM may not play in Slack. Restart and record again for MP4.',
  noMatches: 'No matches',
  onlineLink: 'Online link',
  includeTranscript: 'Include the transcript',
  keepOnlineFor: 'How long to keep it',
  retention1: '1 day',
  retention7: '7 days',
  retention30: '30 days',
  retention90: '90 days',
  whoCanView: 'Who can view',
  accessViewOnly: 'Anyone with the link',
  accessSpecific: 'Select people',
  needViewers: 'Add at least one email address.',
  couldNotCreateLinks: 'Could not create share links.',
  note: 'Note',
  addAnotherPerson: 'Add another person',
  searchPeople: 'Search people',
  send: 'Send',
  watchLinkCopied: 'Watch link copied.',
  uploadingShare: 'Uploading share files…',
  copyLink: 'Copy link',
  createLink: 'Create link',
  sendToAi: 'Send to AI',
  copyForAiHelp: 'Copies the AI summary and screenshots. Never the video or transcript.',

  // Meetings agenda
  saving: 'Saving…',
  video: 'Video',
  starting: 'Starting…',
  // These four tell where a meeting stands.
  startsSoon: 'Starts soon',
  inProgress: 'In progress',
  ended: 'Ended',
  upcoming: 'Upcoming',
  couldNotStartMeeting: 'Could not start the meeting.',
  couldNotSaveAuto: 'Could not save auto record.',
  couldNotDeleteMeeting: 'Could not delete the meeting. Try again.',
  couldNotSaveKeep: 'Could not save keep choices.',
  couldNotOpenNotes: 'Could not open notes.',
  joinMeeting: 'Join meeting',
  joinOpensBefore: 'Join opens 5 min before',
  autoRecord: 'Auto record',
  autoRecordHelp:
    'When a meeting is detected, Tavlo shows a system notification asking to start recording. Audio is transcription only; Video also captures the meeting screen. Join opens 5 minutes before a calendar meeting until it ends.',
  whatKeep: 'What should Tavlo keep?',
  keepUncheck: 'Uncheck anything you do not want on disk. This goes for later meetings, too.',
  keepDeletes: 'Will be deleted: {parts}',
  keepSelected: 'Keep selected',
  connectCalendarAgenda: 'Connect Calendar in Settings to pull meetings into this agenda.',
  noMeetingsRange: 'No meetings in the last week or the next week.',
  // Of a meeting.
  recorded: 'Recorded',
  recordedDuration: 'Recorded · {duration}',
  tryAgain: 'Try again',
  today: 'Today',
  meetingProcessingFailed: 'Processing failed',

  // Meeting page
  attachFile: 'Attach file',
  couldNotSaveSummary: 'Could not save the summary.',
  couldNotAddNote: 'Could not add that note.',
  meetingSide: 'Meeting side panel',
  participants: 'Participants',
  participantsNone: 'None listed',
  // In brackets after a name, as is "unknown".
  participantPossibly: 'possibly',
  participantConfirm: 'Confirm {name} was in this meeting',
  participantDismiss: 'Remove {name} from this meeting',
  participantUnknown: 'unknown',
  participantNameThis: 'Name {name}',
  participantNameThisPlaceholder: 'Type their name',
  media: 'Media',
  regenerateSummary: 'Regenerate summary',
  regeneratingSummary: 'Regenerating summary',
  meetingStreamDraftWhileEnhancing: 'Stream capture below; final pass runs on the saved audio.',
  participantAddPlaceholder: 'Type a name',
  participantAddSpeaker: 'Add speaker',

  // Questions about meetings
  meetingAskLabel: 'Ask about your meetings',
  meetingAskPlaceholder: 'Ask a question about any of your meetings',
  meetingAskButton: 'Ask',
  meetingAsking: 'Finding an answer…',
  meetingAskSources: 'From these meetings',
  meetingAskError: 'Could not answer that question.',
  meetingAskUpgrade: 'Turn on the local summary model in Settings to search your meetings',

  // Sending to AI apps
  copyForAi: 'Copy for AI',
  copyForAiCopied: 'Summary copied. Copy the screenshots next, or drag them into your chat.',
  sendToAiOpenIn: 'Open in…',
  sendToAiPasteHint: 'Paste with Cmd/Ctrl+V',
  sendToAiNeedSummary: 'Add an AI summary to share it. The transcript is never shared.',
  sendToAiShareLine: 'Shared from Tavlo',
  sendToAiClipboardHeader: 'Here are my meeting notes from Tavlo ("{title}", {date}).',
  sendToAiPrefillNote:
    'Opens {app} with your summary filled in. Nothing is sent until you press send there, but {app} can see the text once the page loads.',
  sendToAiOthersReminder:
    'Summaries and screenshots may show other people or private details. Check before you share them.',
  copyForAiCopiedSummaryOnly: 'Summary copied.',
  sendToAiCopyScreenshots: 'Copy screenshots',
  sendToAiDragScreenshots: 'Drag screenshots',
  sendToAiShowScreenshots: 'Show in folder',
  sendToAiScreenshotsReady: 'Screenshots to share: {count}. Paste, drag or attach them in your AI chat.',
  sendToAiScreenshotsCopied: 'Screenshots copied: {count}. Paste them into your AI chat with Cmd/Ctrl+V.',
  sendToAiScreenshotsCapped:
    'This take has {total} screenshots. Tavlo shares {count}, spread across the take, as most AI apps take about 10 images per message.',
  sendToAiNoScreenshots: 'No screenshots on this take, so only the summary can be shared.',
  sendToAiAddScreenshotsHint: 'Now copy or drag the screenshots into the chat.',

  // Ads
  advertisement: 'Advertisement',
  ad: 'Ad',
  velmoWhyAdLink: 'Why this ad?',

  // Recording setup and recorder windows
  pause: 'Pause',
  resume: 'Resume',
  stop: 'Stop',
  screens: 'Screens',
  windows: 'Windows',
  microphone: 'Microphone',
  camera: 'Camera',
  systemAudio: 'System audio',
  listening: 'Listening…',
  // After 3, 2, 1; shown large in a small circle.
  countdownGo: 'Go',
  barHiddenHelp: 'The on-screen bar is hidden, and the recording goes on. You can control it from here.',
  showOnScreenBar: 'Show on-screen bar',
  liveMirrorConsole: 'Live mirror of the take. Use the on-screen console to pause, draw, or stop.',
  liveMirror: 'Live mirror of the take.',
  hideBar: 'Hide this bar. The recording goes on until you stop it in the Tavlo window.',
  recordingKept:
    'What you recorded is safe on this computer. If you close this, Tavlo brings it into your library later.',
  systemSoundMissing: 'The sound of the computer is not available. The recording goes on without it.',
  renameLater: 'You can rename it in the app',
  whatRecord: 'What should we record?',
  whatRecordHelp:
    'Pick a screen or window. Controls stay on the overlay. Stop saves automatically - rename later in Captures.',
  openScreenSettings: 'Open Screen Recording settings',
  screenPermissionRestart: 'macOS applies Screen Recording only after you quit Tavlo and reopen it.',
  sourceType: 'Source type',
  noScreens: 'No screens found.',
  noWindows: 'No windows open.',
  desktopAsks: 'Your desktop asks which screen to share when the recording starts.',
  onlyWholeScreens: 'On this desktop (Wayland), only whole screens can be recorded.',
  recordForAi: 'Record for AI',
  recordForAiHelp:
    'Saves audio plus screenshots for AI notes. Use the overlay bar to capture shots manually or on a timer.',
  startRecording: 'Start recording',
  couldNotStartRecording: 'Could not start recording.',
  transcribingPercent: 'Transcribing on this PC… {percent}%',
  liveTranscriptAndNotes: 'Live transcript and notes',
  liveTranscriptDraft: 'Live transcript (draft)',
  liveTranscriptDraftHint:
    'Low-latency preview while you speak. The saved transcript is built from the recording when you stop.',
  meetingProcessingTitlePending: 'Title: generating…',
  cameraPermission: 'Camera permission is required to include the camera.',
};

export type TextKey = keyof typeof en;

/** A whole table: a language that misses a text doesn't compile. */
export type Texts = Record<TextKey, string>;
