import { useEffect } from 'react';
import { sizeWithoutRoom } from '../core/told-failures';
import { bridge } from './bridge';
import { failureCode } from './error-text';
import { formatGigabytes } from './format';
import type { LocaleCode } from './languages';
import type { Translate } from './locale';
import { useAnswer } from './use-answer';

export function useOnDeviceStatus() {
  const [status, setStatus] = useAnswer(null, () => bridge().onDeviceStatus());
  useEffect(() => bridge().onOnDeviceProgress(setStatus), [setStatus]);
  return [status, setStatus] as const;
}

export const modelName = (id: string, t: Translate) => t(id === 'accurate' ? 'accurateAi' : 'fastAi');

export const percentOf = (progress = 0) => Math.round(progress * 100);

/** Explains why a model doesn't arrive. The most frequent reasons are translated, and say what the user can do. */
export function downloadProblem(error: string, t: Translate, locale: LocaleCode) {
  if (error === 'wifi') return t('onDeviceWifi');
  if (error === 'battery') return t('onDeviceBattery');
  if (failureCode(error) === 'MODEL_NOT_DOWNLOADED') return t('onDeviceFailed');
  const size = sizeWithoutRoom(error);
  return size ? t('onDeviceNoRoom', { size: formatGigabytes(size, locale) }) : error;
}
