import type { AccountView } from '../../account/account-status';
import { type MurriBridge, operations } from '../../app/operations';

type Answers = { [Name in keyof MurriBridge]?: unknown };
type Listener = (...values: unknown[]) => void;

export const SIGNED_OUT: AccountView = { signedIn: false, configured: true, unlocked: false, libraryMismatch: null };

export const AMIRA: AccountView = {
  signedIn: true,
  configured: true,
  unlocked: true,
  libraryMismatch: null,
  userId: 'amira',
  email: 'amira@northwind.example',
  displayName: 'Amira Haddad',
  accounts: [
    { userId: 'amira', email: 'amira@northwind.example', displayName: 'Amira Haddad', avatar: '', active: true },
  ],
};

const WORKSPACES = [
  { id: 'own', name: 'Amira Haddad', type: 'personal' },
  { id: 'studio', name: 'Northwind Studio', type: 'team' },
];

const ANSWERS: Answers = {
  accountStatus: AMIRA,
  getSettings: {
    database: 'sqlite',
    activeWorkspaceOrgId: 'studio',
    meetingAutoRecord: 'off',
    meetingKeepConfirmed: true,
  },
  workspaceList: { organizations: WORKSPACES, canCreateTeamWorkspace: true },
  workspaceSetActive: (id: string) => ({ activeWorkspaceOrgId: id }),
  workspaceInvite: (_: string, email: string) => ({ invite: { email } }),
  growthReferral: { code: 'amira7', link: '', friendsJoined: 3, friendsPaid: 1 },
  recordingLive: false,
  transcriptsWait: false,
  recordingBarVisible: true,
  watchMirror: null,
  showsFirstSteps: null,
  getLiveNotes: '',
  setLiveNotes: true,
  checkUpdates: { current: '1.0.0', latest: '1.0.0', updateAvailable: false },
};

/**
 * Simulates the main process for a page outside the program. It answers requests from a table, remembers them, and
 * pushes what a test or a developer at the console asks for. A function in the table gets the arguments. Requests that
 * are not in the table fail.
 */
export function standInBridge() {
  const answers = { ...ANSWERS };
  const requests: [name: string, ...values: unknown[]][] = [];
  const listeners = new Map<string, Set<Listener>>();

  const subscribe = (name: string) => (listener: Listener) => {
    const heard = listeners.get(name) ?? new Set();
    listeners.set(name, heard.add(listener));
    return () => heard.delete(listener);
  };
  const ask =
    (name: string) =>
    async (...values: unknown[]) => {
      requests.push([name, ...values]);
      if (!(name in answers)) throw new Error(`The stand-in has no answer to "${name}".`);
      const answer = answers[name as keyof Answers];
      return typeof answer === 'function' ? answer(...values) : answer;
    };

  const members = Object.entries(operations).map(([name, { kind }]) => {
    return [name, kind === 'subscription' ? subscribe(name) : ask(name)];
  });
  const murri = {
    platform: 'linux',
    e2eRecording: false,
    displayScale: devicePixelRatio,
    ...Object.fromEntries(members),
  } as MurriBridge;
  const push = (name: keyof MurriBridge, ...values: unknown[]) => {
    for (const listener of listeners.get(name) ?? []) listener(...values);
  };
  return { murri, answers, requests, push };
}
