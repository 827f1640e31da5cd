import { type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { useDialogKeys } from '../dialog-keys';
import { BrandMark, Button } from '../kit';
import { useLocale } from '../locale';
import type { TourSpot } from '../shell/main-window-state';
import type { ScreenProps } from '../shell/screens';
import type { TextKey } from '../strings';
import { ConnectRows } from './connect';
import { PermissionRows, usePermissions } from './permissions';

const ONBOARDING_STEPS = ['welcome', 'permissions', 'connect', 'tour'] as const;
type Step = (typeof ONBOARDING_STEPS)[number];

type Spot = { highlight: TourSpot; page: 'library' | 'meetings'; title: TextKey; body: TextKey };

/** What the tour points at, in this order. */
const TOUR_SPOTS: readonly Spot[] = [
  { highlight: 'captures', page: 'library', title: 'onboardTourCapturesTitle', body: 'onboardTourCapturesBody' },
  { highlight: 'meetings', page: 'meetings', title: 'onboardTourMeetingsTitle', body: 'onboardTourMeetingsBody' },
  { highlight: 'record', page: 'library', title: 'onboardTourCaptureTitle', body: 'onboardTourCaptureBody' },
];

/** The first steps of an account on this computer. They end with its first recording. */
export function OnboardingFlow({ guidingCapture, onDone, onGuide }: ScreenProps['onboarding']) {
  const [step, setStep] = useState<Step>('welcome');
  const [spot, setSpot] = useState(0);
  // Some systems don't report what the user has allowed, so the user's answers must outlive the step.
  const permissions = usePermissions(step === 'permissions');

  const guideTo = (place: number) => {
    setSpot(place);
    onGuide(TOUR_SPOTS[place] ?? null);
  };
  const go = (by: 1 | -1) => {
    const next = ONBOARDING_STEPS[ONBOARDING_STEPS.indexOf(step) + by];
    if (!next) return;
    setStep(next);
    if (next === 'tour') guideTo(0);
    if (step === 'tour') onGuide(null);
  };
  const back = () => go(-1);
  const goOn = () => go(1);

  if (step === 'welcome') return <Welcome onContinue={goOn} />;
  if (step === 'permissions') return <AllowRecording permissions={permissions} onBack={back} onContinue={goOn} />;
  if (step === 'connect') return <ConnectTools onBack={back} onContinue={goOn} onSkip={onDone} />;
  if (guidingCapture) return <CaptureNote />;
  return (
    <Coach
      key={spot}
      spot={TOUR_SPOTS[spot] as Spot}
      onSkip={onDone}
      onBack={() => (spot === 0 ? back() : guideTo(spot - 1))}
      onContinue={spot < TOUR_SPOTS.length - 1 ? () => guideTo(spot + 1) : undefined}
    />
  );
}

function StepLine({ step, children }: { step: Step; children?: ReactNode }) {
  const { t } = useLocale();
  const current = ONBOARDING_STEPS.indexOf(step) + 1;
  return (
    <div className="step-line">
      {t('onboardStep', { current, total: ONBOARDING_STEPS.length })}
      {children}
    </div>
  );
}

// --- The cards ------------------------------------------------------------------------------------------------------

type CardProps = { step: Step; title: TextKey; besideStep?: ReactNode; mark?: ReactNode; children: ReactNode };

/** A card over the whole window. Escape and a click outside don't close it. */
function Card({ step, title, besideStep, mark, children }: CardProps) {
  const { t } = useLocale();
  const titleId = useId();
  const box = useDialogKeys(() => {});
  return (
    <div className="modal-back moves-window">
      <div ref={box} className="onboarding" role="dialog" aria-modal="true" aria-labelledby={titleId}>
        <StepLine step={step}>{besideStep}</StepLine>
        {mark}
        <h1 id={titleId}>{t(title)}</h1>
        {children}
      </div>
    </div>
  );
}

function Welcome({ onContinue }: { onContinue: () => void }) {
  const { t } = useLocale();
  return (
    <Card step="welcome" title="onboardWelcomeTitle" mark={<BrandMark size="brand" wink />}>
      <p className="quiet">{t('onboardWelcomeBodyDesktop')}</p>
      <div className="row">
        <Button onClick={onContinue}>{t('onboardStart')}</Button>
      </div>
    </Card>
  );
}

type StepProps = { onBack: () => void; onContinue: () => void };

type AllowRecordingProps = StepProps & { permissions: ReturnType<typeof usePermissions> };

function AllowRecording({ permissions, onBack, onContinue }: AllowRecordingProps) {
  const { t } = useLocale();
  return (
    <Card step="permissions" title="onboardPermissionsTitle">
      <p className="quiet">{t('onboardPermissionsBodyDesktop')}</p>
      <PermissionRows permissions={permissions} />
      {/* Keeps its space while it is hidden, so that the buttons don't move away from the pointer. */}
      <p className="quiet" style={{ visibility: permissions.ready ? 'hidden' : undefined }}>
        {t('onboardPermissionsLaterDesktop')}
      </p>
      <Ways onBack={onBack} onContinue={onContinue} disabled={!permissions.ready} />
    </Card>
  );
}

function Skip({ onSkip }: { onSkip: () => void }) {
  const { t } = useLocale();
  return (
    <Button variant="link" onClick={onSkip}>
      {t('onboardSkip')}
    </Button>
  );
}

function ConnectTools({ onBack, onContinue, onSkip }: StepProps & { onSkip: () => void }) {
  const { t } = useLocale();
  return (
    <Card step="connect" title="onboardConnectTitle" besideStep={<Skip onSkip={onSkip} />}>
      <p className="quiet">{t('onboardConnectBody')}</p>
      <ConnectRows />
      <Ways onBack={onBack} onContinue={onContinue} />
    </Card>
  );
}

function Ways({ onBack, onContinue, disabled }: { onBack: () => void; onContinue?: () => void; disabled?: boolean }) {
  const { t } = useLocale();
  const next = useRef<HTMLButtonElement>(null);
  // Lets the user continue with Enter, even if the button is only enabled after a moment.
  useEffect(() => {
    if (!disabled) next.current?.focus();
  }, [disabled]);
  return (
    <div className="row">
      <Button variant="ghost" onClick={onBack}>
        {t('onboardBack')}
      </Button>
      {onContinue && (
        <Button ref={next} disabled={disabled} onClick={onContinue}>
          {t('onboardContinue')}
        </Button>
      )}
    </div>
  );
}

// --- The tour -------------------------------------------------------------------------------------------------------

type CoachProps = { spot: Spot; onSkip: () => void; onBack: () => void; onContinue?: () => void };

/** A card next to the part of the window that it explains. The rest of the window is dimmed. */
function Coach({ spot, onSkip, onBack, onContinue }: CoachProps) {
  const { t } = useLocale();
  const titleId = useId();
  const box = useRef<HTMLDivElement>(null);
  // Moves the focus here, so that keys work and screen readers read the new text. "Continue" may already have it.
  useEffect(() => {
    if (!box.current?.contains(document.activeElement)) box.current?.focus();
  }, []);
  const skip = useRef(onSkip);
  skip.current = onSkip;
  useEffect(() => {
    const press = ({ key }: KeyboardEvent) => key === 'Escape' && skip.current();
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, []);
  return (
    <div ref={box} className="coach" role="dialog" aria-modal="true" aria-labelledby={titleId} tabIndex={-1}>
      <StepLine step="tour">
        <Skip onSkip={onSkip} />
      </StepLine>
      <h2 id={titleId}>{t(spot.title)}</h2>
      <p>{t(spot.body)}</p>
      <Ways onBack={onBack} onContinue={onContinue} />
    </div>
  );
}

/** A note below the dialog in which the user sets up the first recording. */
function CaptureNote() {
  const { t } = useLocale();
  return (
    <div className="coach along-bottom" role="note">
      <StepLine step="tour" />
      <h2>{t('onboardSetupTitle')}</h2>
      <p>{t('onboardSetupScreens')}</p>
      <p>{t('onboardSetupAi')}</p>
    </div>
  );
}
