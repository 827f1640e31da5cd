import { useMemo, useState } from 'react';
import { nameKey } from '../../core/person-names';
import { createSerialQueue } from '../../core/serial-queue';
import type { Participant, ParticipantDecision, SuggestedMember } from '../../meetings/participants';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { Button, IconButton, showSnack } from '../kit';
import { useLocale } from '../locale';
import { firstWord } from '../people/participant-names';
import { PeopleList, PersonAvatar } from '../people/people';
import type { PeopleDirectoryEntry } from '../people/people-directory';
import { peopleForVoice } from '../people/suggest-people';
import { useUnsaved } from '../unsaved';
import { useAnswer } from '../use-answer';
import type { OpenMeeting } from './open-meeting';
import { ParticipantInput } from './participant-input';

type PanelProps = {
  meeting: OpenMeeting;
  directory: readonly PeopleDirectoryEntry[];
  /** Called when the main process has changed the meeting. */
  onChanged: () => Promise<void>;
};

/** Lists who took part. The user can confirm or dismiss people who are only a guess, and name everybody. */
export function MeetingParticipantsPanel({ meeting, directory, onChanged }: PanelProps) {
  const { t } = useLocale();
  const { people, busy, decide, rename } = useParticipants(meeting, onChanged);
  const [members] = useAnswer([], () => bridge().meetingParticipantMembers());
  const adding = useUnsaved({ place: `person for ${meeting.id}`, failure: t('couldNotSaveName') });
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
        <div className="participants">
          {rows.map((person) => (
            <Row
              key={person.name}
              place={`name of ${person.name} in ${meeting.id}`}
              person={person}
              directory={known}
              members={members}
              present={rows.filter((other) => other !== person && other.status !== 'unknown').map(({ name }) => name)}
              busy={busy}
              onDecide={(decision) =>
                decide(person.name, decision).catch((error) => showSnack(errorMessageOr(error, t('couldNotSaveName'))))
              }
              onRename={(name) => rename(person.name, name)}
            />
          ))}
        </div>
      ) : (
        <p className="quiet">{t('participantsNone')}</p>
      )}
      {!adding.draft ? (
        <Button variant="link" onClick={() => adding.open('')}>
          {t('participantAddSpeaker')}
        </Button>
      ) : (
        <ParticipantInput
          members={members}
          except={names}
          label={t('participantAddSpeaker')}
          placeholder={t('participantAddPlaceholder')}
          value={adding.draft.text}
          autoFocus={!adding.draft.waits}
          onChange={adding.type}
          onPick={(name) => {
            adding.type(name);
            void adding.send(() => decide(name, 'confirm'));
          }}
          onCancel={adding.drop}
        />
      )}
    </>
  );
}

/**
 * Adds people whom only the calendar or the meeting's record names. The user may be listed there by first name only,
 * and isn't added again.
 */
function withAttendees(people: readonly Participant[], attendees: readonly string[]): Participant[] {
  const names = people.flatMap(({ name, status }) => (status === 'owner' ? [name, firstWord(name)] : [name]));
  const listed = new Set(names.map(nameKey));
  const others = attendees.filter((name) => !listed.has(nameKey(name)));
  return [...people, ...others.map((name) => ({ name, status: 'confirmed', source: 'meeting' }) as const)];
}

function useParticipants({ id, folder_path, transcript }: OpenMeeting, onChanged: () => Promise<void>) {
  const find = () =>
    bridge()
      .meetingParticipants(id, folder_path)
      .catch(() => null);
  // Another transcript may have other voices.
  const [people, setPeople] = useAnswer(null, find, [id, folder_path, transcript]);
  const [busy, setBusy] = useState(false);

  const [inTurn] = useState(createSerialQueue);
  /**
   * Runs one change after another, so a name that is typed meanwhile waits. A failed change doesn't affect the list.
   */
  const alone = (work: () => Promise<void>) =>
    inTurn(() => {
      setBusy(true);
      return work().finally(() => setBusy(false));
    });
  /** Generates a summary if the AI hasn't written one yet. It may take minutes, so nothing waits for it. */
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
  /** The key under which an unsaved name is kept. */
  place: string;
  person: Participant;
  directory: readonly PeopleDirectoryEntry[];
  members: readonly SuggestedMember[];
  /** The other participants who already have a name. */
  present: readonly string[];
  busy: boolean;
  onDecide: (decision: ParticipantDecision) => void;
  onRename: (name: string) => Promise<void>;
};

function Row({ place, person, directory, members, present, busy, onDecide, onRename }: RowProps) {
  const { t } = useLocale();
  const { name, status } = person;
  const { draft, open, type, drop, send } = useUnsaved({ place, failure: t('couldNotSaveName') });
  const remark = { unknown: 'participantUnknown', possibly: 'participantPossibly' } as const;
  const label = t('participantNameThis', { name });

  if (draft) {
    const save = (typed: string) => {
      type(typed);
      void send(onRename);
    };
    return (
      <div className="participant">
        {/* If the field came first, Orca 43 would take it for the button before it, and not let the user type. */}
        <span className="only-read-aloud">{name}</span>
        <ParticipantInput
          members={peopleForVoice(present, members)}
          except={[]}
          label={label}
          placeholder={t('participantNameThisPlaceholder')}
          value={draft.text}
          autoFocus={!draft.waits}
          onChange={type}
          onPick={save}
          onCancel={drop}
        />
        <IconButton
          variant="bare"
          className="small"
          name="check"
          label={t('save')}
          disabled={busy}
          onClick={() => save(draft.text)}
        />
        <IconButton variant="bare" className="small" label={t('cancel')} disabled={busy} onClick={drop}>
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
        onClick={() => open(status === 'unknown' ? '' : name)}
      />
    </div>
  );
}
