import { useEffect, useId, useRef } from 'react';
import { DEFAULT_WAIT_MS } from '../../capture/recorder/recorder-open';
import { withTimeout } from '../../core/time-limit';
import type { MediaAccess } from '../../platform';
import { bridge } from '../bridge';
import { permissionsReady } from '../first-steps';
import { Button, Icon, type IconName } from '../kit';
import { useLocale } from '../locale';
import { isTrackLive, listMediaDevices, stopTracks } from '../recorder/media-tracks';
import { useAnswer } from '../use-answer';

/**
 * `missing`: there is no such device. `unusable`: access is allowed, but the device doesn't open, for example because
 * another program is using it.
 */
type PermissionState = 'idle' | 'asking' | 'granted' | 'denied' | 'missing' | 'unusable';

/** Converts the system's answer. Unless it is a clear yes or no, the user still has to be asked. */
const permissionState = (access: MediaAccess | null | undefined): PermissionState => {
  if (access === 'granted') return 'granted';
  return access === 'denied' || access === 'restricted' ? 'denied' : 'idle';
};

const FAILURES: Record<string, PermissionState> = { NotAllowedError: 'denied', NotFoundError: 'missing' };

/** Opens the device for a moment, because only that makes the system ask the user. */
async function requestDevicePermission(kind: 'audio' | 'video'): Promise<PermissionState> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ [kind]: true });
    const delivers = stream.getTracks().some(isTrackLive);
    stopTracks(stream);
    return delivers ? 'granted' : 'unusable';
  } catch (error) {
    return FAILURES[(error as Error).name] ?? 'unusable';
  }
}

/** Whether there is a microphone. If there is none, the user must be able to continue. */
async function hasMicrophone() {
  return (await listMediaDevices()).some(({ kind }) => kind === 'audioinput');
}

/**
 * Reads the permission when its step opens. After a refusal, reads it again when the user returns to the window,
 * because they may have changed the system's settings.
 */
function usePermission(stepOpen: boolean, look: (now: PermissionState) => Promise<PermissionState>) {
  const latest = useRef<PermissionState>('idle');
  const learn = async () => {
    const told = stepOpen ? await look(latest.current) : 'idle';
    // Some systems don't report permissions. The result of the user's own attempt then stays valid.
    return told === 'idle' ? latest.current : told;
  };
  const [state, setState, lookAgain] = useAnswer<PermissionState>('idle', learn, [stepOpen]);
  latest.current = state;
  const mayChange = stepOpen && state === 'denied';
  useEffect(() => {
    if (!mayChange) return;
    const comeBack = () => void (document.hidden || lookAgain());
    document.addEventListener('visibilitychange', comeBack);
    return () => document.removeEventListener('visibilitychange', comeBack);
  }, [mayChange, lookAgain]);

  const ask = async (answer: Promise<PermissionState>) => {
    setState('asking');
    const asked = answer.catch(() => 'denied' as const);
    setState((await withTimeout(asked, DEFAULT_WAIT_MS)) ?? 'unusable');
    // The system may have asked the user, who only answered after the time limit.
    setState(await asked);
  };
  return [state, ask] as const;
}

const screenPermission = async () => permissionState((await bridge().getSources()).screenAccess);

/** The permissions that recording needs, and functions that ask for them. */
export function usePermissions(stepOpen: boolean) {
  const [screen, askScreen] = usePermission(stepOpen, screenPermission);
  const [camera, askCamera] = usePermission(stepOpen, async () => permissionState(await bridge().cameraAccess()));
  const [microphone, askMicrophone] = usePermission(stepOpen, async (now) => {
    if (await hasMicrophone()) return permissionState(await bridge().microphoneAccess());
    // A sound server that hangs lists no devices either. So a known result stays valid.
    return now === 'idle' ? 'missing' : now;
  });
  return {
    states: { screen, microphone, camera },
    ready: permissionsReady(screen, microphone),
    askScreen: () => void askScreen(screenPermission()),
    askMicrophone: () => void askMicrophone(requestDevicePermission('audio')),
    askCamera: () => void askCamera(requestDevicePermission('video')),
  };
}

/** macOS only asks once. After a refusal, the button opens the system's settings instead. */
function inSettings(state: PermissionState, openSettings: () => Promise<unknown>, ask: () => void) {
  if (bridge().platform !== 'darwin' || state !== 'denied') return ask;
  return () => void openSettings().catch(() => {});
}

export function PermissionRows({ permissions }: { permissions: ReturnType<typeof usePermissions> }) {
  const { t } = useLocale();
  const { states, askScreen, askMicrophone, askCamera } = permissions;
  const again = bridge().platform === 'darwin' ? t('onboardOpenSettings') : undefined;
  const murri = bridge();
  return (
    <div>
      <PermissionRow
        icon="screen"
        title={t('onboardScreen')}
        help={t('onboardScreenHelp')}
        badge={t('onboardNeeded')}
        needed
        state={states.screen}
        deniedLabel={again}
        onAllow={inSettings(states.screen, murri.openScreenSettings, askScreen)}
      />
      <PermissionRow
        icon="mic"
        title={t('onboardMic')}
        help={t('onboardMicHelp')}
        badge={t('onboardNeeded')}
        needed
        state={states.microphone}
        missing={t('onboardNoMic')}
        unusable={t('couldNotUseMic')}
        onAllow={askMicrophone}
      />
      <PermissionRow
        icon="cam"
        title={t('onboardCamera')}
        help={t('onboardCameraHelp')}
        badge={t('onboardOptional')}
        state={states.camera}
        missing={t('onboardNoCamera')}
        deniedLabel={again}
        onAllow={inSettings(states.camera, murri.openCameraSettings, askCamera)}
      />
    </div>
  );
}

type PermissionRowProps = {
  icon: IconName;
  title: string;
  help: string;
  badge: string;
  needed?: boolean;
  state: PermissionState;
  /** Shown if there is no such device. */
  missing?: string;
  /** Shown if the device doesn't open. */
  unusable?: string;
  /** The text of the button after a refusal. */
  deniedLabel?: string;
  onAllow: () => void;
};

function PermissionRow(props: PermissionRowProps) {
  const { icon, title, help, badge, needed, state, missing, unusable, deniedLabel, onAllow } = props;
  const { t } = useLocale();
  const titleId = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a layout of its own
    <div className="permission-row" role="group" aria-labelledby={titleId}>
      <Icon name={icon} size={22} />
      <div>
        <div className="row">
          <b id={titleId}>{title}</b>
          <span className={needed ? 'pill info' : 'pill'}>{badge}</span>
        </div>
        <p className="quiet" role={state === 'missing' ? 'status' : undefined}>
          {state === 'missing' ? missing : help}
        </p>
        {((state === 'denied' && !deniedLabel) || state === 'unusable') && (
          <p className="error" role="alert">
            {(state === 'unusable' && unusable) || t('onboardNotYet')}
          </p>
        )}
      </div>
      {state === 'granted' ? (
        <span className="granted">
          <Icon name="check" />
          {t('onboardAllowed')}
        </span>
      ) : (
        <Button variant="ghost" disabled={state === 'asking'} onClick={onAllow}>
          {state === 'denied' && deniedLabel ? deniedLabel : t('onboardAllow')}
        </Button>
      )}
    </div>
  );
}
