/** A workspace in Slack: its members, and the direct messages between them. */

export type SlackMember = {
  id: string;
  name: string;
  real_name: string;
  deleted?: boolean;
  is_bot?: boolean;
  profile: { display_name?: string; email?: string; title?: string; image_72?: string };
};

type SlackMessage = {
  channel: string;
  /** Empty if a file was only added to the sender's own files. */
  to: string;
  from: string;
  text: string;
  file: { id: string; name: string; title: string; size: number };
  at: string;
};

export type SlackWorkspace = {
  team: string;
  members: SlackMember[];
  /** The access that programs have in the name of a member. Contains only digests of their tokens. */
  grants: { token: string; refreshToken?: string; until?: number; userId: string; scope: string }[];
  messages: SlackMessage[];
};

const person = (id: string, real_name: string, title: string): SlackMember => {
  const name = real_name.toLowerCase().replace(' ', '.');
  const profile = { display_name: real_name.split(' ')[0], email: `${name}@northwind.example`, title };
  return { id, name, real_name, profile };
};

export const sampleWorkspace = (): SlackWorkspace => ({
  team: 'Northwind Studio',
  members: [
    { id: 'USLACKBOT', name: 'slackbot', real_name: 'Slackbot', profile: {} },
    person('U0NOA', 'Noa Adler', 'Product designer'),
    person('U0OMAR', 'Omar Haddad', 'Engineer'),
    person('U0MINA', 'Mina Okafor', 'Head of support'),
    { ...person('U0BUILD', 'Build Bot', ''), is_bot: true },
    { ...person('U0GONE', 'Gus Former', 'Editor'), deleted: true },
  ],
  grants: [],
  messages: [],
});
