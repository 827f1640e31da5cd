import { useEffect, useRef, useState } from 'react';
import { bridge } from '../bridge';
import { Button, showSnack } from '../kit';
import { type Translate, useLocale } from '../locale';
import { MarkdownEditor } from '../notes/markdown-editor';
import { useUnsaved } from '../unsaved';
import { isShareCancelled } from './share-errors';

/** Runs one share at a time. The dialog stays open meanwhile, and the user can stop it. */
export function useSending(onBusy: (busy: boolean) => void, explain: (error: unknown, t: Translate) => string) {
  const { t } = useLocale();
  const [sending, setSending] = useState(false);
  const [error, setError] = useState('');
  const isShown = useRef(true);
  useEffect(
    () => () => {
      isShown.current = false;
    },
    [],
  );
  const mark = (busy: boolean) => {
    setSending(busy);
    onBusy(busy);
  };
  /** A capture that has begun meanwhile has replaced the dialog, and the user must still learn what wasn't sent. */
  const tell = (text: string) => (isShown.current ? setError(text) : void showSnack(text, 0));
  async function send(work: () => Promise<unknown>) {
    if (sending) return;
    setError('');
    mark(true);
    try {
      await work();
    } catch (failure) {
      if (!isShareCancelled(failure) || !isShown.current) tell(explain(failure, t));
    } finally {
      mark(false);
    }
  }
  return { sending, error, setError, tell, send };
}

export function SendButtons({
  recordingId,
  sending,
  disabled,
  onSend,
}: {
  recordingId: string;
  sending: boolean;
  disabled: boolean;
  onSend: () => void;
}) {
  const { t } = useLocale();
  return (
    <div className="row">
      <Button disabled={disabled || sending} onClick={onSend}>
        {t(sending ? 'sending' : 'send')}
      </Button>
      {sending && <StopButton recordingId={recordingId} />}
    </div>
  );
}

/** The message that people get with the recording. It is kept if the dialog is closed before it is sent. */
export function useNote(recordingId: string) {
  const { draft, type, drop } = useUnsaved({ place: `message with ${recordingId}` });
  return [draft?.text ?? '', type, drop] as const;
}

export const NoteField = ({ label, ...note }: { label: string; value: string; onChange: (note: string) => void }) => (
  <div className="text-box">
    <MarkdownEditor compact toolbarOnFocus placeholder={label} label={label} {...note} />
  </div>
);

export function StopButton({ recordingId }: { recordingId: string }) {
  const { t } = useLocale();
  return (
    <Button variant="ghost" onClick={() => void bridge().cancelShares(recordingId)}>
      {t('cancel')}
    </Button>
  );
}

export const ErrorLine = ({ children }: { children: string }) =>
  children ? (
    <p className="error" role="alert">
      {children}
    </p>
  ) : null;
