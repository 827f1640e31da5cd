import { expect, test } from 'vitest';
import {
  applyDecision,
  applyNameDecisions,
  applyRename,
  decidePerson,
  inferParticipants,
  type ParticipantDecisions,
  renameInSummary,
  renameVoice,
  type Texts,
  withChosenNames,
  withDecisionsSince,
  withParticipants,
} from './participants';

const NOTHING_SAID: ParticipantDecisions = { confirmed: [], dismissed: [], renamed: {}, joined: {} };
const TALK = '[0:01] Ann: Hello.\n\n[0:04] Bo Berg: Hello.\n\n[0:07] Speaker 2: I will ship it.';

/** Returns each person as `name status source`. */
const peopleIn = (given: Partial<Parameters<typeof inferParticipants>[0]>) =>
  inferParticipants({
    userNames: ['Ann Lee'],
    transcript: TALK,
    attendees: ['Bo Berg', 'Cleo Cruz'],
    calendarProvider: 'google',
    decisions: NOTHING_SAID,
    ...given,
  }).map(({ name, status, source }) => `${name} ${status} ${source}`);

const OWNER = 'Ann Lee owner workspace';

test('counts invited people as present, and people who only speak as possibly present', () => {
  expect(peopleIn({})).toEqual([
    OWNER,
    'Bo Berg confirmed calendar',
    'Cleo Cruz confirmed calendar',
    'Speaker 2 unknown transcript',
  ]);
  expect(peopleIn({ calendarProvider: 'manual', attendees: [] })).toEqual([
    OWNER,
    'Bo Berg possibly transcript',
    'Speaker 2 unknown transcript',
  ]);
  const unnamed = '[0:01] Ann: Hello.\n\n[0:04] Hello to you.';
  expect(peopleIn({ transcript: unnamed, attendees: [] })).toEqual([OWNER, 'Other participant possibly audio']);
  expect(peopleIn({ userNames: [], transcript: unnamed, attendees: [] })).toEqual(['Ann possibly transcript']);
});

test('prefers what the user says about people to every guess', () => {
  const named = applyRename(applyRename(NOTHING_SAID, 'Speaker 2', 'Dana'), 'Dana', 'Dana Day');
  const decisions = applyDecision(named, ' cleo  CRUZ ', 'dismiss');
  expect(peopleIn({ decisions })).toEqual([OWNER, 'Bo Berg confirmed calendar', 'Dana Day confirmed transcript']);
  expect(peopleIn({ decisions: applyDecision(decisions, 'Cleo Cruz', 'confirm') })).toContain(
    'Cleo Cruz confirmed calendar',
  );
  expect(() => decidePerson(START[0], decisions, 'Bo', 'maybe' as never)).toThrow('Unknown participant decision.');
  expect(() => applyRename(decisions, 'Bo', ' ')).toThrow('Type a name for this person.');
});

function rename([before, said]: [Texts, ParticipantDecisions], from: string, to: string): typeof START {
  const { decisions, ...texts } = renameVoice(before, said, from, to);
  return [texts, decisions];
}
const START: [Texts, ParticipantDecisions] = [
  { transcript: TALK, summary: 'Bo Berg says hello.', attendees: ['Bo Berg'] },
  NOTHING_SAID,
];

test('corrects a wrong name without changing who said everything else', () => {
  const wrong = rename(START, 'Speaker 2', 'Bo Berg');
  expect(wrong[0].transcript).toContain('[0:07] Bo Berg: I will ship it.');
  const [texts, decisions] = rename(wrong, 'Bo Berg', 'Cleo Cruz');
  expect(texts).toEqual({
    transcript: TALK.replace('Speaker 2', 'Cleo Cruz'),
    summary: 'Bo Berg says hello.',
    attendees: ['Bo Berg', 'Cleo Cruz'],
  });
  expect(decisions).toMatchObject({
    confirmed: ['Bo Berg', 'Cleo Cruz'],
    dismissed: [],
    renamed: { 'speaker 2': 'Cleo Cruz' },
    joined: {},
  });
  // Only one person has this name now.
  expect(rename([texts, decisions], 'Cleo Cruz', 'Cleo')[0].attendees).toEqual(['Bo Berg', 'Cleo']);
});

test.each([
  ['corrected', ['Cleo Cruz', 'Dana Day'], 'Dana Day', 'Dana Day sends it.'],
  ['undone', ['Cleo Cruz', 'Speaker 2'], 'Speaker 2', 'Speaker 2 sends it.'],
  ['spelt differently', ['Cleo Cruz', 'Chloe Cruz'], 'Chloe Cruz', 'Chloe Cruz sends it.'],
  ['spelt differently in two steps', ['Dana Day', 'Cleo Cruz', 'Chloe Cruz'], 'Chloe Cruz', 'Chloe Cruz sends it.'],
])(
  'keeps a silent participant after a voice got their name by mistake and that was then %s',
  (_, names, voice, summary) => {
    const invited = ['Cleo Cruz', 'Dana Day'];
    const transcript = `Participants: ${invited.join(', ')}\n\n${TALK}`;
    let now: typeof START = [{ transcript, summary: 'Speaker 2 sends it.', attendees: invited }, NOTHING_SAID];
    for (const [i, name] of names.entries()) now = rename(now, names[i - 1] ?? 'Speaker 2', name);
    const [texts] = now;
    expect(texts.transcript).toContain(`[0:07] ${voice}: I will ship it.`);
    expect(texts.summary).toBe(summary);
    expect(texts.attendees.toSorted()).toEqual(voice === 'Chloe Cruz' ? ['Chloe Cruz', 'Dana Day'] : invited);
  },
);

test('merges a person who is listed twice, and can still correct the name', () => {
  const [texts] = rename(rename(START, 'Bo', 'Bo Berg'), 'Bo Berg', 'Bo Borg');
  expect(texts.transcript).toContain('[0:04] Bo Borg: Hello.');
  expect(texts.attendees).toEqual(['Bo Borg']);
});

test('applies the names that were given while a summary was written, but no earlier ones', () => {
  const before = applyRename(NOTHING_SAID, 'Omar', 'Omid');
  const named = applyRename(applyRename(before, 'Speaker 2', 'Dana'), 'Dana', 'Dana Day');
  const now = applyDecision(named, 'Bo', 'dismiss');
  expect(withDecisionsSince('Speaker 2 thanks Omar and Bo.', before, now)).toBe(
    'Dana Day thanks Omar and A participant.',
  );
  const swaps = [
    ['Ann', 'Dana'],
    ['Bo', 'Ann'],
    ['Dana', 'Bo'],
  ] as const;
  const swapped = swaps.reduce((decisions, [from, to]) => applyRename(decisions, from, to), NOTHING_SAID);
  expect(withDecisionsSince('Ann calls Bo.', NOTHING_SAID, swapped)).toBe('Bo calls Ann.');
  expect(withChosenNames('[0:01] Ann: Hi.\n\n[0:02] Bo: Hi.', swapped)).toBe('[0:01] Bo: Hi.\n\n[0:02] Ann: Hi.');
  // Bo got Ann's earlier name by mistake.
  const undone = [
    ['Ann', 'Ann Lee'],
    ['Bo', 'Ann'],
    ['Ann', 'Bo'],
  ] as const;
  const corrected = undone.reduce((decisions, [from, to]) => applyRename(decisions, from, to), NOTHING_SAID);
  expect(applyNameDecisions(['Ann', 'Bo'], corrected)).toEqual(['Ann Lee', 'Bo']);
});

test('changes a first name in the summary, but not in the full name of somebody else', () => {
  const summary = '- Omar Haddad calls the bank.\n- Omar sends the plan.';
  const texts = { transcript: TALK, summary, attendees: ['Omar Haddad', 'Omar'] };
  expect(renameVoice(texts, NOTHING_SAID, 'Omar', 'Omar Said').summary).toBe(
    '- Omar Haddad calls the bank.\n- Omar Said sends the plan.',
  );
  expect(decidePerson(texts, NOTHING_SAID, 'Omar', 'dismiss').summary).toBe(
    '- Omar Haddad calls the bank.\n- A participant sends the plan.',
  );
});

test('removes a person from all texts, but not words that only look like the name', () => {
  const texts = {
    transcript: `Participants: Ann Lee, Will\n\n[0:01] Will: We will ship it.`,
    summary: 'Will sends it. We will see. Willa agrees.',
    attendees: ['Will', 'Ann Lee'],
  };
  expect(decidePerson(texts, NOTHING_SAID, 'will', 'dismiss')).toMatchObject({
    transcript: 'Participants: Ann Lee\n\n[0:01] Speaker: We will ship it.',
    summary: 'A participant sends it. We will see. Willa agrees.',
    attendees: ['Ann Lee'],
  });
  expect(renameInSummary('王伟：发送。', '王伟', 'Omar')).toBe('Omar：发送。');
  expect(renameInSummary('speaker 2 sends it to Speaker 21.', 'Speaker 2', 'Dana')).toBe(
    'Dana sends it to Speaker 21.',
  );
  expect(renameInSummary('## Other topics\n- On the other hand, Other sends it.', 'Other', 'Dana')).toBe(
    '## Other topics\n- On the other hand, Dana sends it.',
  );
  expect(renameInSummary('## Speaker 2 action items', 'Speaker 2', 'Dana')).toBe('## Dana action items');
  expect(renameInSummary('spk_2 sends it.', 'SPK_2', 'Dana')).toBe('Dana sends it.');
  expect(renameInSummary('Speaker sends it to Speaker 2.', 'Speaker', 'Dana')).toBe('Dana sends it to Speaker 2.');
});

test.each([
  ['', 'Ann Lee, Bo'],
  ['Participants: Ann, Cleo\n\n', 'Ann Lee, Cleo, Bo'],
  ['Participants: Ann Berg, Cleo\n\n', 'Ann Lee, Ann Berg, Cleo, Bo'],
  ['Participants: Ann, ann lee\n\n', 'Ann Lee, Ann, Bo'],
])('lists the user once in %j, and keeps others who have the same first name', (line, people) => {
  const talk = '[0:01] Bo: Hello.';
  expect(withParticipants(`${line}${talk}`, 'Ann Lee', ['Bo'])).toBe(`Participants: ${people}\n\n${talk}`);
});
