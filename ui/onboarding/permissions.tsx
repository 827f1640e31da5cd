import { useEffect, useRef, useState } from 'react';
import { DEFAULT_WAIT_MS } from '../../capture/recorder/recorder-open';
import { withTimeout } from '../../core/time-limit';
import type { MediaAccess } from '../../platform';
import { bridge } from '../bridge';
import { permissionsReady } from '../first-steps';
import { Button, Icon, type IconName } from '../kit';
import { useLocale } from '../locale';
import { devicesHere, isLive, stopTracks } from '../recorder/media-tracks';

/** `missing`: there is no such device. `unusable`: nobody forbids it, but it doesn't open, as while others hold it. */
type PermissionState = 'idle' | 'asking' | 'granted' | 'denied' | 'missing' | 'unusable';
type Permissions = Record<'screen' | 'microphone' | 'camera', PermissionState>;

/** What the system says, as the first steps see it. Everything but a clear answer still has to be asked. */
const permissionState = (access: MediaAccess | null | undefined): PermissionState => {
  if (access === 'granted') return 'granted';
  return access === 'denied' || access === 'restricted' ? 'denied' : 'idle';
};

const screenAccess = () =>
  bridge()
    .getSources()
    .then((sources) => sources.screenAccess);

const FAILURES: Record<string, PermissionState> = { NotAllowedError: 'denied', NotFoundError: 'missing' };

/** Opens the device for a moment, as nothing else makes the system ask the user. */
async function requestDevicePermission(kind: 'audio' | 'video'): Promise<PermissionState> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ [kind]: true });
    const delivers = stream.getTracks().some(isLive);
    stopTracks(stream);
    return delivers ? 'granted' : 'unusable';
  } catch (error) {
    return FAILURES[(error as Error).name] ?? 'unusable';
  }
}

/** A computer without a microphone must not be held up by one. */
async function hasMicrophone() {
  return (await devicesHere()).some(({ kind }) => kind === 'audioinput');
}

/** What may be recorded. It is looked at when its step opens, and when the user comes back from the system's settings. */
export function usePermissions(stepOpen: boolean) {
  const [states, setStates] = useState<Permissions>({ screen: 'idle', microphone: 'idle', camera: 'idle' });
  const [set] = useState(() => (changes: Partial<Permissions>) => setStates((known) => ({ ...known, ...changes })));
  const latest = useRef(states);
  latest.current = states;

  useEffect(() => {
    if (!stepOpen) return;
    let isOpen = true;
    const learn = (name: keyof Permissions, answer: Promise<MediaAccess>, wanted: PermissionState[]) =>
      answer.then(
        (access) => {
          const state = permissionState(access);
          if (isOpen && wanted.includes(state)) set({ [name]: state });
        },
        () => {},
      );
    const known: PermissionState[] = ['granted', 'denied'];
    void learn('screen', screenAccess(), known);
    void learn('camera', bridge().cameraAccess(), known);
    void hasMicrophone().then((exists) => {
      if (exists) return learn('microphone', bridge().microphoneAccess(), known);
      // A sound server that hangs has no devices either. What the user's own try has shown counts more.
      if (isOpen && latest.current.microphone === 'idle') set({ microphone: 'missing' });
    });

    const lookAgain = () => {
      if (document.hidden) return;
      if (latest.current.screen === 'denied') void learn('screen', screenAccess(), ['granted']);
      if (latest.current.camera === 'denied') void learn('camera', bridge().cameraAccess(), ['granted']);
    };
    document.addEventListener('visibilitychange', lookAgain);
    return () => {
      isOpen = false;
      document.removeEventListener('visibilitychange', lookAgain);
    };
  }, [set, stepOpen]);

  const ask = async (name: keyof Permissions, answer: () => Promise<PermissionState>) => {
    set({ [name]: 'asking' });
    const asked = answer().catch(() => 'denied' as const);
    set({ [name]: (await withTimeout(asked, DEFAULT_WAIT_MS)) ?? 'unusable' });
    // The system may have asked the user, who took their time.
    set({ [name]: await asked });
  };
  return {
    states,
    ready: permissionsReady(states.screen, states.microphone),
    askScreen: () => void ask('screen', () => screenAccess().then(permissionState)),
    askMicrophone: () => void ask('microphone', () => requestDevicePermission('audio')),
    askCamera: () => void ask('camera', () => requestDevicePermission('video')),
  };
}

/** macOS asks only once; afterwards its settings have the answer. */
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
  /** What is said where there is no such device. */
  missing?: string;
  /** And where there is one that doesn't open. */
  unusable?: string;
  /** What the button says after a refusal. */
  deniedLabel?: string;
  onAllow: () => void;
};

function PermissionRow(props: PermissionRowProps) {
  const { icon, title, help, badge, needed, state, missing, unusable, deniedLabel, onAllow } = props;
  const { t } = useLocale();
  return (
    <div className="permission-row">
      <Icon name={icon} size={22} />
      <div>
        <div className="row">
          <b>{title}</b>
          <span className={needed ? 'pill info' : 'pill'}>{badge}</span>
        </div>
        <p className="quiet">{state === 'missing' ? missing : help}</p>
        {state === 'denied' && !deniedLabel && <p className="error">{t('onboardNotYet')}</p>}
        {state === 'unusable' && <p className="error">{unusable ?? t('onboardNotYet')}</p>}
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
