import { useEffect, useState } from 'react';
import type { OrgMember } from '../../account/api';
import { searchKey } from '../../core/search-key';
import type { ShareLinkView } from '../../sharing/share-links';
import { isAddress, SHARE_RETENTION_DAYS } from '../../sharing/share-options';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { Button, ChoiceRow } from '../kit';
import { isAiFolder } from '../library/recording-texts';
import { useLocale } from '../locale';
import { PeoplePicker, type PickedPerson } from './people-picker';
import { ErrorLine, StopButton, useSending } from './sending';
import type { ShareScreenProps } from './share-dialog';

/** Puts the recording online for some days and gives the address of its page. */
export function OnlineLink({ recording, onBusy, onResult, onClose }: ShareScreenProps) {
  const { t } = useLocale();
  const [wantsTranscript, setWantsTranscript] = useState(true);
  const [retentionDays, setRetentionDays] = useState<number>(7);
  const [access, setAccess] = useState<'view' | 'users'>('view');
  const [viewers, setViewers] = useState<PickedPerson[]>([]);
  const [query, setQuery] = useState('');
  const [link, setLink] = useState<ShareLinkView | null>(null);
  const { sending, error, setError, send } = useSending(onBusy, (failure) =>
    errorMessageOr(failure, t('couldNotCreateLinks')),
  );
  const isFolder = isAiFolder(recording);
  const includeTranscript = isFolder || (wantsTranscript && recording.has_transcript);

  function pick(people: PickedPerson[]) {
    setViewers(people);
    setError('');
  }

  async function create() {
    const typed = query.trim();
    // An address that is typed in full is meant, picked or not.
    const addresses = [...viewers.map(({ id }) => id), ...(isAddress(typed) ? [typed] : [])];
    const viewerEmails = access === 'users' ? addresses : [];
    if (access === 'users' && !viewerEmails.length) return setError(t('needViewers'));
    await send(async () => {
      const consent = { confirmed: true, includeTranscript, retentionDays, access, viewerEmails };
      setLink(await bridge().createShareLinks(recording.id, consent));
      onResult();
    });
  }

  if (sending) {
    return (
      <div className="stack" role="status">
        <p>{t('uploadingShare')}</p>
        <progress aria-label={t('uploadingShare')} />
        <div className="row">
          <StopButton />
        </div>
      </div>
    );
  }
  if (link) return <ReadyLink link={link} days={link.retentionDays ?? retentionDays} onClose={onClose} />;
  return (
    <>
      <label className="check">
        <input
          type="checkbox"
          checked={includeTranscript}
          disabled={isFolder || !recording.has_transcript}
          onChange={({ target }) => setWantsTranscript(target.checked)}
        />
        {t('includeTranscript')}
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
        <Button onClick={create}>{t('createLink')}</Button>
      </div>
    </>
  );
}

type ViewersProps = Pick<Parameters<typeof PeoplePicker>[0], 'query' | 'onQuery'> & {
  picked: PickedPerson[];
  onChange: (people: PickedPerson[]) => void;
};

/** Colleagues, and everybody else whose address is typed in full. Their accounts open the page. */
function Viewers({ picked, onChange, query, onQuery }: ViewersProps) {
  const [members, setMembers] = useState<PickedPerson[]>([]);
  useEffect(() => {
    const asPerson = ({ name, email, avatar }: OrgMember) => ({
      id: email,
      name: name || email,
      avatar,
      detail: email,
    });
    bridge()
      .workspaceMembers()
      .then(
        (found) => setMembers(found.filter(({ email }) => email).map(asPerson)),
        () => {},
      );
  }, []);
  const wanted = query.trim().toLowerCase();
  const found = members.filter(({ name, detail }) => searchKey(`${name} ${detail}`).includes(searchKey(query)));
  const isNew = isAddress(wanted) && !found.some(({ id }) => id.toLowerCase() === wanted);
  return (
    <PeoplePicker
      picked={picked}
      found={isNew ? [...found, { id: wanted, name: wanted, avatar: '', detail: '' }] : found}
      query={query}
      onQuery={onQuery}
      onPick={(person) => {
        onChange([...picked, person]);
        onQuery('');
      }}
      onRemove={({ id }) => onChange(picked.filter((person) => person.id !== id))}
    />
  );
}

function ReadyLink({ link, days, onClose }: { link: ShareLinkView; days: number; onClose: () => void }) {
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
      <p>{t('keptOnline', { days })}</p>
      <code className="share-address">{address}</code>
      <div className="row">
        <Button onClick={copy}>{t('copyLink')}</Button>
        <Button variant="ghost" onClick={onClose}>
          {t('close')}
        </Button>
      </div>
      {/* Its line is there from the start, or the buttons would move away below the pointer. */}
      <p className="quiet" role="status">
        {info || '\u00a0'}
      </p>
    </>
  );
}
