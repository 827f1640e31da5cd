import { type ReactNode, useRef, useState } from 'react';
import { likeliestFirst, searchKey } from '../../core/search-key';
import { plainAddress } from '../../core/typed-text';
import type { ShareLinkView } from '../../sharing/share-links';
import { isAddress, SHARE_RETENTION_DAYS } from '../../sharing/share-options';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { formatDateTime, formatList } from '../format';
import { Button, ChoiceRow, showSnack, useAwayFromPointer } from '../kit';
import { isAiFolder } from '../library/recording-texts';
import { useLocale } from '../locale';
import { useAnswer } from '../use-answer';
import { PeoplePicker, type PickedPerson } from './people-picker';
import { ErrorLine, StopButton, useSending } from './sending';
import type { ShareScreenProps } from './share-dialog';

const asViewer = (email: string): PickedPerson => ({ id: email, name: email, avatar: '', detail: '' });

/** Puts the recording online for some days, shows the address of its page, and can take it offline again. */
export function OnlineLink({ recording, onBusy, onResult, onClose }: ShareScreenProps) {
  const { t, locale } = useLocale();
  const [wantsTranscript, setWantsTranscript] = useState(true);
  const [retentionDays, setRetentionDays] = useState<(typeof SHARE_RETENTION_DAYS)[number]>(7);
  const [chosenAccess, setAccess] = useState<'view' | 'users' | null>(null);
  const [chosenViewers, setViewers] = useState<PickedPerson[] | null>(null);
  const [query, setQuery] = useState('');
  const [made, setMade] = useState<ShareLinkView | null>(null);
  const { sending, error, setError, send } = useSending(onBusy, (failure) =>
    errorMessageOr(failure, t('couldNotCreateLinks')),
  );
  const stopping = useSending(onBusy, (failure) => errorMessageOr(failure, ''));
  const isFolder = isAiFolder(recording);
  const includeTranscript = isFolder || (wantsTranscript && recording.has_transcript);

  /** The link that is valid now. Until this is known, there is no form, which would move away from the pointer. */
  const [current, setCurrent, readCurrent] = useAnswer(undefined, async () => {
    const links = await bridge()
      .listShareLinks(recording.id)
      .catch(() => []);
    return links.find(({ expiresAt }) => Date.parse(expiresAt) > Date.now()) ?? null;
  });
  // The form is below the valid link, and begins with the same people. Otherwise it would read as if anybody could open
  // that link. Even after the link has ended, the next one is for the same people, unless the user chooses others.
  const firstLink = useRef(current);
  firstLink.current ??= current;
  const access = chosenAccess ?? (firstLink.current?.access === 'users' ? 'users' : 'view');
  const viewers = chosenViewers ?? (firstLink.current?.viewerEmails ?? []).map(asViewer);

  function pick(people: PickedPerson[]) {
    setViewers(people);
    setError('');
  }

  async function create() {
    const typed = query.trim();
    // A complete address counts, even if the user hasn't picked it from the list.
    const address = plainAddress(typed);
    const addresses = [...viewers.map(({ id }) => id), ...(isAddress(address) ? [address] : [])];
    const viewerEmails = access === 'users' ? addresses : [];
    if (access === 'users' && !viewerEmails.length) return setError(t('needViewers'));
    if (access === 'users' && typed && !isAddress(address)) return setError(t('notPicked', { name: typed }));
    stopping.setError('');
    await send(async () => {
      const consent = { confirmed: true, includeTranscript, retentionDays, access, viewerEmails };
      setMade(await bridge().createShareLinks(recording.id, consent));
      onResult(true);
    });
    // Runs after a failure as well, because the previous link may have been revoked for the new one.
    void readCurrent();
  }

  const stop = () =>
    stopping.send(async () => {
      await bridge().revokeShareLinks(recording.id);
      setMade(null);
      setCurrent(null);
      onResult(false);
      showSnack(t('sharingStopped'));
    });

  if (sending) {
    return (
      <div className="stack" role="status">
        <p>{t('uploadingShare')}</p>
        <progress aria-label={t('uploadingShare')} />
        <div className="row">
          <StopButton recordingId={recording.id} />
        </div>
      </div>
    );
  }
  if (made) {
    const { access: madeFor, viewerEmails = [] } = made;
    return (
      <ReadyLink
        link={made}
        line={t('keptOnline', { period: t(`retention${retentionDays}`) })}
        viewers={madeFor === 'users' ? formatList(viewerEmails, locale) : t('accessViewOnly')}
        stopping={stopping}
        onStop={stop}
      >
        <Button variant="ghost" disabled={stopping.sending} onClick={onClose}>
          {t('close')}
        </Button>
      </ReadyLink>
    );
  }
  if (current === undefined) return null;
  return (
    <>
      {current && (
        <>
          <ReadyLink
            link={current}
            line={t('onlineUntil', { date: formatDateTime(current.expiresAt, locale) })}
            stopping={stopping}
            onStop={stop}
          />
          <p>{t('newLinkReplaces')}</p>
        </>
      )}
      <label className="check">
        <input
          type="checkbox"
          checked={includeTranscript}
          disabled={isFolder || !recording.has_transcript}
          onChange={({ target }) => setWantsTranscript(target.checked)}
        />
        {t('includeTranscript')}
        {!isFolder && !recording.has_transcript && <span className="quiet">{t('noTranscription')}</span>}
      </label>
      <ChoiceRow
        value={retentionDays}
        onChange={setRetentionDays}
        role="group"
        aria-label={t('keepOnlineFor')}
        group
        leading={<span>{t('keepOnlineFor')}</span>}
        options={SHARE_RETENTION_DAYS.map((days) => ({ value: days, label: t(`retention${days}`) }))}
      />
      <ChoiceRow
        value={access}
        onChange={(chosen) => {
          setAccess(chosen);
          setError('');
        }}
        role="group"
        aria-label={t('whoCanView')}
        group
        leading={<span>{t('whoCanView')}</span>}
        options={[
          { value: 'view', label: t('accessViewOnly') },
          { value: 'users', label: t('accessSpecific') },
        ]}
      />
      {access === 'users' && <Viewers picked={viewers} onChange={pick} query={query} onQuery={setQuery} />}
      <ErrorLine>{error}</ErrorLine>
      <div className="row">
        {/* The list of people makes the dialog higher, so it has to find its place again. */}
        <CreateButton key={access} disabled={stopping.sending} onClick={create} />
      </div>
    </>
  );
}

/** Never appears under the pointer: a double click on "Create online link" would skip the notices and choices. */
function CreateButton(props: { disabled: boolean; onClick: () => void }) {
  const { t } = useLocale();
  return (
    <Button ref={useAwayFromPointer()} {...props}>
      {t('createLink')}
    </Button>
  );
}

type ViewersProps = Pick<Parameters<typeof PeoplePicker>[0], 'query' | 'onQuery'> & {
  picked: PickedPerson[];
  onChange: (people: PickedPerson[]) => void;
};

/** Lets the user choose colleagues, or anybody by their complete address. They open the page with their own account. */
function Viewers({ picked, onChange, query, onQuery }: ViewersProps) {
  const [colleagues] = useAnswer([], () => bridge().workspaceMembers());
  const members = colleagues
    .filter(({ email }) => email)
    .map(({ name, email, avatar }) => ({ id: email, name: name || email, avatar, detail: email }));
  const address = plainAddress(query);
  const wanted = isAddress(address) ? address : query;
  const matching = members.filter(({ name, detail }) => searchKey(`${name} ${detail}`).includes(searchKey(wanted)));
  const isNew = isAddress(wanted) && !matching.some(({ id }) => plainAddress(id) === wanted);
  const offered = isNew ? [...matching, asViewer(wanted)] : matching;
  const found = likeliestFirst(offered, wanted, ({ name, id }) => ({ names: [name], address: id }));
  return (
    <PeoplePicker
      picked={picked}
      found={found}
      query={query}
      onQuery={onQuery}
      onPick={(person) => {
        const isNamesake = ({ id, name }: PickedPerson) =>
          id !== person.id && searchKey(name) === searchKey(person.name);
        onChange([...picked, { ...person, hasNamesake: members.some(isNamesake) }]);
        onQuery('');
      }}
      onRemove={({ id }) => onChange(picked.filter((person) => person.id !== id))}
    />
  );
}

type ReadyLinkProps = {
  link: ShareLinkView;
  /** Says how long the link is valid. */
  line: string;
  /** Names who can open the link, unless the form below it does. */
  viewers?: string;
  stopping: Pick<ReturnType<typeof useSending>, 'sending' | 'error'>;
  onStop: () => void;
  /** Additional buttons. */
  children?: ReactNode;
};

function ReadyLink({ link, line, viewers, stopping, onStop, children }: ReadyLinkProps) {
  const { t } = useLocale();
  const [info, setInfo] = useState('');
  const address = link.watchUrl ?? link.videoUrl ?? '';
  const copy = () =>
    navigator.clipboard.writeText(address).then(
      () => setInfo(t('watchLinkCopied')),
      (failure) => setInfo(errorMessageOr(failure, '')),
    );
  return (
    <>
      <p>{line}</p>
      {viewers && (
        <p>
          <b>{t('whoCanView')}</b> {viewers}
        </p>
      )}
      {address && <code className="share-address">{address}</code>}
      <div className="row">
        {address && <Button onClick={copy}>{t('copyLink')}</Button>}
        {children}
        {/* Others may already have the link, and a new one has another address. So this isn't next to "Copy link". */}
        <span className="spacer" />
        <Button variant="ghost" disabled={stopping.sending} aria-busy={stopping.sending} onClick={onStop}>
          {t('stopSharing')}
        </Button>
      </div>
      <ErrorLine>{stopping.error}</ErrorLine>
      {/* Always takes up a line, so that the buttons don't move away from the pointer. */}
      <p className="quiet" role="status">
        {info || '\u00a0'}
      </p>
    </>
  );
}
