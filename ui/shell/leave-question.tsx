import { useEffect, useState } from 'react';
import type { Loss } from '../../core/quit-blockers';
import { bridge } from '../bridge';
import { useDialogKeys } from '../dialog-keys';
import { ConfirmDialog } from '../kit';
import { useLocale } from '../locale';
import type { TextKey } from '../strings';
import { waitForSaves } from '../unsaved';
import { useAnswer } from '../use-answer';

const LOSSES: Record<Loss, TextKey> = {
  capture: 'captureEnds',
  export: 'exportIsLost',
  share: 'shareIsLost',
  recording: 'recordingEndIsLost',
  words: 'wordsAreLost',
};

type Question = { way: 'quit' | 'restart'; losses: Loss[] };

/** Asks the user before they quit while something is running that would be lost. */
export function LeaveQuestion() {
  const [question, setQuestion] = useState<Question | null>(null);
  useEffect(() => bridge().onLeaveQuestion((way, losses) => setQuestion({ way, losses })), []);
  return question && <Asked {...question} onAnswered={() => setQuestion(null)} />;
}

function Asked({ way, losses, onAnswered }: Question & { onAnswered: () => void }) {
  const { t } = useLocale();
  const box = useDialogKeys(onAnswered);
  // Saving text may just take longer than the program has waited. The program then quits as soon as the text is saved.
  const wait = async () => (losses.includes('words') && (await waitForSaves()) ? { way } : null);
  const [saved] = useAnswer(null, wait, [losses]);
  useEffect(() => {
    if (saved) void bridge()[saved.way]();
  }, [saved]);
  const title = t(way === 'quit' ? 'quitApp' : 'restartApp');
  return (
    <div ref={box}>
      <ConfirmDialog
        title={title}
        message={losses.map((loss) => t(LOSSES[loss])).join(' ')}
        confirmLabel={title}
        cancelLabel={t('keepRunning')}
        onConfirm={() => {
          onAnswered();
          void bridge()[way](true);
        }}
        onCancel={onAnswered}
      />
    </div>
  );
}
