import { useEffect, useState } from 'react';
import type { OfferedModel } from '../../summarise/models/on-device-models';
import { bridge } from '../bridge';
import { useDialogKeys } from '../dialog-keys';
import { errorMessageOr, failureCode } from '../error-text';
import { formatBytes, formatGigabytes } from '../format';
import { Button, ConfirmDialog, classNames, showSnack } from '../kit';
import { useLocale } from '../locale';
import { downloadProblem, modelName, percentOf, useOnDeviceStatus } from '../on-device-models';
import { useAnswer } from '../use-answer';
import { SettingsCard, type SettingsCardProps, Toggle } from './card';

/** The language models that write summaries on this computer. */
export function OnDeviceModelCard() {
  const { t, locale } = useLocale();
  const [status, setStatus] = useOnDeviceStatus();
  const [doubted, setDoubted] = useState<string | null>(null);
  if (!status?.models.length) return null;
  const { models, higherModel, builtInRapid, allowBoth, error } = status;
  // Users of the larger model need neither of these.
  const recommendedId = higherModel ? null : status.recommendedId;

  const download = async (id: string, isHere = false) => {
    setDoubted(null);
    if (!isHere) setStatus({ ...status, downloading: true, progress: 0, error: '', activeId: id });
    try {
      const answer = await bridge().onDeviceDownload(id, { replaceOther: builtInRapid });
      setStatus(answer);
      if (answer.downloading && answer.activeId !== id) showSnack(t('onDeviceOneAtATime'));
    } catch (failure) {
      setStatus({ ...status, downloading: false, error: errorMessageOr(failure, t('onDeviceFailed')) });
    }
  };
  const choose = ({ id, present }: OfferedModel) => {
    const another = models.some((other) => other.present && other.id !== id);
    if (!present && another && allowBoth && !builtInRapid) setDoubted(id);
    // A model that has already been downloaded is only put into use.
    else if (!present || id !== status.selectedId) void download(id, present);
  };
  const remove = async ({ id }: { id: string }) => {
    const now = await bridge()
      .onDeviceDelete(id)
      .catch(() => null);
    if (now) setStatus(now);
  };

  return (
    <SettingsCard
      id="on-device-ai"
      title={t('onDeviceTitle')}
      help={
        <>
          {t(builtInRapid ? 'onDeviceOptionalNote' : 'onDeviceRequiredNote')}{' '}
          {recommendedId && t('onDeviceRecommend', { name: modelName(recommendedId, t) })}
        </>
      }
    >
      <div>
        {models.map((model) => (
          <Model
            key={model.id}
            model={model}
            isInUse={!higherModel?.isInUse && [status.installedId, status.selectedId].includes(model.id)}
            isSuggested={model.id === recommendedId}
            busy={status.downloading}
            progress={status.downloading && status.activeId === model.id ? status.progress : null}
            onChoose={() => choose(model)}
            onDelete={() => remove(model)}
          />
        ))}
        {higherModel && (
          <div className="setting-row">
            <div>
              <button
                type="button"
                className={classNames('model-name', higherModel.isInUse && 'on')}
                aria-pressed={higherModel.isInUse}
                disabled={status.downloading}
                onClick={() => download(higherModel.id, true)}
              >
                {t('higherModelName')}
              </button>
              <p className="quiet">{t('onDeviceDisk', { size: formatBytes(higherModel.bytes, locale) })}</p>
            </div>
            <Button variant="ghost" onClick={() => remove(higherModel)}>
              {t('onDeviceDelete')}
            </Button>
          </div>
        )}
      </div>
      {error && (
        <p className="error" role="alert">
          {downloadProblem(error, t, locale)}
        </p>
      )}
      {doubted && (
        <DownloadBoth
          bytes={models.reduce((sum, { bytes }) => sum + bytes, 0)}
          free={status.freeDisk ?? 0}
          onConfirm={() => download(doubted)}
          onCancel={() => setDoubted(null)}
        />
      )}
    </SettingsCard>
  );
}

type ModelProps = {
  model: OfferedModel;
  isInUse: boolean;
  isSuggested: boolean;
  /** Any of the models is being downloaded. */
  busy: boolean;
  /** The progress of this model's own download, or null. */
  progress: number | null;
  onChoose: () => void;
  onDelete: () => void;
};

function Model({ model, isInUse, isSuggested, busy, progress, onChoose, onDelete }: ModelProps) {
  const { t, locale } = useLocale();
  const { id, present } = model;
  const name = modelName(id, t);
  const size = formatBytes(model.bytes, locale);
  const ram = formatGigabytes(model.approxRamLabel, locale);
  return (
    <div className="setting-row">
      <div>
        <button
          type="button"
          className={classNames('model-name', isInUse && 'on')}
          aria-pressed={isInUse}
          disabled={busy}
          onClick={onChoose}
        >
          {name}
          {isSuggested && <span className="quiet"> · {t('onDeviceSuggested')}</span>}
        </button>
        <p className="quiet">
          {t(id === 'accurate' ? 'accurateAiHelp' : 'fastAiHelp')} {t('onDeviceMeta', { size, ram })}{' '}
          {present && t('onDeviceDisk', { size })}
        </p>
        {progress !== null && (
          <Download
            text={t('onDeviceDownloading', { name, percent: percentOf(progress) })}
            label={name}
            progress={progress}
            onCancel={() => bridge().onDeviceCancel()}
          />
        )}
      </div>
      {present ? (
        <Button variant="ghost" onClick={onDelete}>
          {t('onDeviceDelete')}
        </Button>
      ) : (
        progress === null && (
          <Button variant={isSuggested ? 'primary' : 'ghost'} onClick={onChoose}>
            {t('onDeviceDownload', { name, size })}
          </Button>
        )
      )}
    </div>
  );
}

type DownloadProps = { text: string; label: string; progress: number; onCancel: () => Promise<unknown> };

function Download({ text, label, progress, onCancel }: DownloadProps) {
  const { t } = useLocale();
  return (
    <div className="model-download" role="status" aria-live="off">
      <p>{text}</p>
      <Button variant="link" onClick={() => onCancel().catch(() => {})}>
        {t('searchModelCancel')}
      </Button>
      <progress aria-label={label} value={progress} />
    </div>
  );
}

type DownloadBothProps = { bytes: number; free: number; onConfirm: () => void; onCancel: () => void };

function DownloadBoth({ bytes, free, onConfirm, onCancel }: DownloadBothProps) {
  const { t, locale } = useLocale();
  const box = useDialogKeys(onCancel);
  return (
    <div ref={box}>
      <ConfirmDialog
        title={t('onDeviceBothTitle')}
        message={t('onDeviceBothWarn', { size: formatBytes(bytes, locale), free: formatBytes(free, locale) })}
        confirmLabel={t('onDeviceBothConfirm')}
        cancelLabel={t('searchModelCancel')}
        onConfirm={onConfirm}
        onCancel={onCancel}
      />
    </div>
  );
}

/** The model with which Ask finds meetings by their meaning. */
export function SearchModelCard({ save }: Pick<SettingsCardProps, 'save'>) {
  const { t, locale } = useLocale();
  const [status, setStatus] = useAnswer(null, () => bridge().searchModelStatus());
  useEffect(() => bridge().onSearchModelProgress(setStatus), [setStatus]);
  if (!status) return null;
  const { present, enabled, downloading, progress, error } = status;
  const size = formatBytes(status.bytes, locale);
  // The card already says that the download has failed.
  const reason = failureCode(error) === 'SEARCH_MODEL_NOT_DOWNLOADED' ? '' : error;

  const download = async () => {
    setStatus({ ...status, downloading: true, progress: 0, error: '' });
    try {
      setStatus(await bridge().searchModelDownload());
    } catch (failure) {
      setStatus({ ...status, downloading: false, error: errorMessageOr(failure, '') });
    }
  };
  const toggle = () => {
    const showEnabled = (now: boolean) => setStatus((latest) => latest && { ...latest, enabled: now });
    showEnabled(!enabled);
    save({ semanticSearch: !enabled }).catch(() => showEnabled(enabled));
  };

  return (
    <SettingsCard
      title={t('searchModelTitle')}
      help={t('searchModelHelp', { size })}
      control={present && !downloading && <Toggle label={t('searchModelToggle')} on={enabled} onClick={toggle} />}
    >
      {status.offline === 'work-offline' && !present && <p className="quiet">{t('searchModelOfflineNote')}</p>}
      {downloading ? (
        <Download
          text={t('searchModelDownloading', { percent: percentOf(progress), size })}
          label={t('searchModelTitle')}
          progress={progress}
          onCancel={() => bridge().searchModelCancel()}
        />
      ) : present ? (
        <p className="quiet">{t('searchModelReady')}</p>
      ) : (
        <>
          {error && (
            <p className="error" role="alert">
              {t('searchModelFailed', { error: reason })}
            </p>
          )}
          <div className="row">
            <Button onClick={download}>{error ? t('searchModelRetry') : t('searchModelDownload', { size })}</Button>
          </div>
        </>
      )}
    </SettingsCard>
  );
}
