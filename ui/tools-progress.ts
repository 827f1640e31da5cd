import { useEffect, useState } from 'react';
import { bridge } from './bridge';
import { useLocale } from './locale';
import { useAnswer } from './use-answer';

/** Returns the progress of the speech tools, for which a capture may have to wait. Empty without a download. */
export function useToolsProgress(): string {
  const { t } = useLocale();
  const [percent, setPercent] = useState(100);
  useEffect(() => {
    const ends = [
      bridge().onWhisperProgress((progress) => setPercent(progress.percent)),
      bridge().onTranscribeToolsFailed(() => setPercent(100)),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return percent < 100 ? t('onDeviceDownloading', { name: 'Tavlo AI', percent }) : '';
}

/** Returns why nothing can be transcribed yet. Empty while the speech tools are being set up, null after that. */
export function useMissingTools(isWanted = true): string | null {
  const look = async () => {
    if (!isWanted) return null;
    const { ready, cliMessage, installError } = await bridge().whisperStatus();
    return ready ? null : (cliMessage ?? installError ?? '');
  };
  const [missing, , ask] = useAnswer(null, look, [isWanted]);
  useEffect(() => {
    const ends = [
      bridge().onWhisperProgress(({ percent }) => percent >= 100 && ask()),
      bridge().onTranscribeToolsFailed(ask),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [ask]);
  return missing;
}
