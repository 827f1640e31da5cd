/** A person to whom a recording can be sent, as Slack or Microsoft knows them. */
export type ShareContact = {
  id: string;
  realName: string;
  displayName: string;
  email: string;
  /** Their job title. */
  title: string;
  avatar: string;
};

/** What a window sends to share a recording with a person. */
export type DirectShare = { recordingId: string; userId: string; userName?: string; userEmail?: string; note?: string };
