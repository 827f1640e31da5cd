import { useEffect, useMemo, useState } from 'react';
import { oneAfterAnother } from '../../core/one-after-another';
import type { Participant, ParticipantDecision, SuggestedMember } from '../../meetings/participants';
import { bridge } from '../bridge';
import { Button, IconButton } from '../kit';
import { useLocale } from '../locale';
import { firstWord } from '../people/participant-names';
import { PeopleList, PersonAvatar } from '../people/people';
import type { PeopleDirectoryEntry } from '../people/people-directory';
import { normalizePersonName } from '../people/person-names';
import { peopleForVoice } from '../people/suggest-people';
import type { OpenMeeting } from './open-meeting';
import { ParticipantInput } from './participant-input';

type PanelProps = {
  meeting: OpenMeeting;
  directory: readonly PeopleDirectoryEntry[];
  /** The main process has changed the meeting. */
  onChanged: () => Promise<void>;
};

/** Who was there. What is only guessed can be ticked, crossed out or named. */
export function MeetingParticipantsPanel({ meeting, directory, onChanged }: PanelProps) {
  const { t } = useLocale();
  const { people, busy, decide, rename } = useParticipants(meeting, onChanged);
  const members = useMembers();
  const [edited, setEdited] = useState('');
  const [added, setAdded] = useState<string | null>(null);
  const rows = people && withAttendees(people, meeting.attendees);
  const names = rows?.map(({ name }) => name) ?? [];
  const known = useMemo(
    () => [...directory, ...members.map((member) => ({ avatar: '', ...member }))],
    [directory, members],
  );

  if (!rows) {
    return meeting.attendees.length ? (
      <PeopleList names={meeting.attendees} directory={directory} />
    ) : (
      <p className="quiet">{t('participantsNone')}</p>
    );
  }
  return (
    <>
      {rows.length ? (
        <div>
          {rows.map((person) => (
            <Row
              key={person.name}
              person={person}
              directory={known}
              members={members}
              present={rows.filter((other) => other !== person && other.status !== 'unknown').map(({ name }) => name)}
              busy={busy}
              editing={edited === person.name}
              onEdit={setEdited}
              onDecide={(decision) => void decide(person.name, decision)}
              onRename={(name) => {
                setEdited('');
                void rename(person.name, name);
              }}
            />
          ))}
        </div>
      ) : (
        <p className="quiet">{t('participantsNone')}</p>
      )}
      {added === null ? (
        <Button variant="link" onClick={() => setAdded('')}>
          {t('participantAddSpeaker')}
        </Button>
      ) : (
        <ParticipantInput
          members={members}
          except={names}
          label={t('participantAddSpeaker')}
          placeholder={t('participantAddPlaceholder')}
          value={added}
          onChange={setAdded}
          onPick={(name) => {
            setAdded(null);
            void decide(name, 'confirm');
          }}
          onCancel={() => setAdded(null)}
        />
      )}
    </>
  );
}

/** People whom only the calendar or the record names are there as well. The user may be there by the first name alone. */
function withAttendees(people: readonly Participant[], attendees: readonly string[]): Participant[] {
  const names = people.flatMap(({ name, status }) => (status === 'owner' ? [name, firstWord(name)] : [name]));
  const listed = new Set(names.map(normalizePersonName));
  const others = attendees.filter((name) => !listed.has(normalizePersonName(name)));
  return [...people, ...others.map((name) => ({ name, status: 'confirmed', source: 'meeting' }) as const)];
}

function useMembers() {
  const [members, setMembers] = useState<SuggestedMember[]>([]);
  useEffect(() => {
    bridge()
      .meetingParticipantMembers()
      .then(setMembers, () => {});
  }, []);
  return members;
}

function useParticipants({ id, folder_path, transcript }: OpenMeeting, onChanged: () => Promise<void>) {
  const [people, setPeople] = useState<Participant[] | null>(null);
  const [busy, setBusy] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another transcript may know other voices
  useEffect(() => {
    let isWanted = true;
    bridge()
      .meetingParticipants(id, folder_path)
      .then(
        (found) => isWanted && setPeople(found),
        () => isWanted && setPeople(null),
      );
    return () => {
      isWanted = false;
    };
  }, [id, folder_path, transcript]);

  const [inTurn] = useState(oneAfterAnother);
  /** A name that is typed meanwhile waits. What fails leaves the list as it was. */
  const alone = (work: () => Promise<void>) =>
    inTurn(async () => {
      setBusy(true);
      await work().catch(() => {});
      setBusy(false);
    });
  /** Where AI has written none yet, one comes with the new name. It can take minutes, and nobody waits for it. */
  const summarise = (attendees: string[]) =>
    bridge()
      .generateMeetingSummary(id, { folder_path, attendees })
      .then(onChanged)
      .catch(() => {});
  return {
    people,
    busy,
    decide: (name: string, decision: ParticipantDecision) =>
      alone(async () => {
        setPeople(await bridge().meetingParticipantDecide(id, folder_path, name, decision));
        await onChanged();
      }),
    rename: (from: string, typed: string) =>
      alone(async () => {
        const to = typed.trim();
        if (!to || to === from) return;
        const renamed = await bridge().meetingParticipantRename(id, folder_path, from, to);
        setPeople(renamed.people);
        await onChanged();
        if (!renamed.summaryUpdated) void summarise(renamed.meeting.attendees);
      }),
  };
}

type RowProps = {
  person: Participant;
  directory: readonly PeopleDirectoryEntry[];
  members: readonly SuggestedMember[];
  /** The others, as far as they have names. */
  present: readonly string[];
  busy: boolean;
  editing: boolean;
  onEdit: (name: string) => void;
  onDecide: (decision: ParticipantDecision) => void;
  onRename: (name: string) => void;
};

function Row({ person, directory, members, present, busy, editing, onEdit, onDecide, onRename }: RowProps) {
  const { t } = useLocale();
  const { name, status } = person;
  const [typed, setTyped] = useState('');
  const remark = { unknown: 'participantUnknown', possibly: 'participantPossibly' } as const;
  const label = t('participantNameThis', { name });

  if (editing) {
    return (
      <div className="participant">
        <ParticipantInput
          members={peopleForVoice(present, members)}
          except={[]}
          label={label}
          placeholder={t('participantNameThisPlaceholder')}
          value={typed}
          onChange={setTyped}
          onPick={onRename}
          onCancel={() => onEdit('')}
        />
        <IconButton
          variant="bare"
          className="small"
          name="check"
          label={t('save')}
          disabled={busy}
          onClick={() => onRename(typed)}
        />
        <IconButton variant="bare" className="small" label={t('cancel')} disabled={busy} onClick={() => onEdit('')}>
          ✕
        </IconButton>
      </div>
    );
  }
  return (
    <div className="participant">
      <PersonAvatar name={name} directory={directory} />
      <span title={label}>
        {name} {(status === 'unknown' || status === 'possibly') && <span className="quiet">({t(remark[status])})</span>}
      </span>
      {status === 'possibly' && (
        <>
          <IconButton
            variant="bare"
            className="small"
            label={t('participantConfirm', { name })}
            disabled={busy}
            onClick={() => onDecide('confirm')}
          >
            ✓
          </IconButton>
          <IconButton
            variant="bare"
            className="small"
            label={t('participantDismiss', { name })}
            disabled={busy}
            onClick={() => onDecide('dismiss')}
          >
            ✕
          </IconButton>
        </>
      )}
      <IconButton
        variant="bare"
        className="small"
        name="pen"
        iconSize={16}
        label={label}
        disabled={busy}
        onClick={() => {
          setTyped(status === 'unknown' ? '' : name);
          onEdit(name);
        }}
      />
    </div>
  );
}
