import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openMeetings } from '../tests/meetings';
import { listAskableMeetings } from './askable-meetings';

test('finds all meetings for questions, in the catalogue and in folders, with their teams and people', async () => {
  vi.stubEnv('TZ', 'Australia/Sydney');
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-asked-'));
  const library = join(folder, 'library');
  const stored = join(library, 'Meetings', 'Budget_2026-02-03-0905');
  const found = join(library, 'Meetings', 'Launch_2026-03-01-1000');
  const own = join(library, 'Meetings', 'Plans_2026-01-05-1000');
  for (const place of [stored, found, own]) mkdirSync(place, { recursive: true });
  const opened = await openMeetings({ folder, library });
  try {
    await opened.records.createMeeting(opened.records.libraryContext(), {
      id: 'budget',
      title: 'Budget',
      created_at: '2026-02-02T23:00:00.000Z',
      started_at: '2026-02-02T22:05:00.000Z',
      duration_ms: 60_000,
      folder_path: stored,
      attendees: ['Omar Haddad'],
      transcript: '[0:01] Omar: I will send it.',
      summary: 'Omar sends it.',
    });
    writeFileSync(join(found, 'meeting.json'), JSON.stringify({ id: 'launch', title: 'Launch', org_id: 'studio' }));
    writeFileSync(join(found, 'summary.md'), 'We ship.');
    writeFileSync(join(own, 'meeting.json'), JSON.stringify({ id: 'plans', title: 'Plans', org_id: 'personal' }));

    const directory = { isPersonal: (orgId: string) => orgId === 'personal' };
    const meetings = await listAskableMeetings({ ...opened, directory });
    expect(meetings).toMatchObject([
      { id: 'launch', title: 'Launch', summary: 'We ship.', orgId: 'studio' },
      {
        id: 'budget',
        title: 'Budget',
        date: '2026-02-03',
        summary: 'Omar sends it.',
        people: ['Omar Haddad'],
        orgId: 'team',
      },
      { id: 'plans', orgId: '' },
    ]);
    expect(await meetings[1]?.readTranscript()).toBe('[0:01] Omar: I will send it.');

    vi.stubEnv('TZ', 'America/Los_Angeles');
    await opened.records.changeMeeting(opened.records.libraryContext(), 'budget', stored, () => ({
      started_at: '2026-02-03',
    }));
    const [, wholeDay] = await listAskableMeetings({ ...opened, directory });
    expect(wholeDay).toMatchObject({ id: 'budget', date: '2026-02-03' });
  } finally {
    await opened.catalogue.close();
    rmSync(folder, { recursive: true });
    vi.unstubAllEnvs();
  }
});
