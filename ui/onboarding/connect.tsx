import { useId, useState } from 'react';
import { bridge } from '../bridge';
import { errorMessageOr, isSignInOver } from '../error-text';
import { Button, Icon, type Service, ServiceMark } from '../kit';
import { useLocale } from '../locale';
import { useAnswer } from '../use-answer';

/** The names of the services. Only the name of the Google calendar is translated. */
const CONNECT_PROVIDERS = [
  ['slack', 'Slack'],
  ['google', ''],
  ['outlook', 'Outlook'],
  ['teams', 'Microsoft Teams'],
] as const;

type Provider = (typeof CONNECT_PROVIDERS)[number][0];

const MARKS: Record<Provider, Service> = { slack: 'slack', google: 'google', outlook: 'microsoft', teams: 'teams' };

const connect = (provider: Provider): Promise<unknown> => {
  // With `true`, Tavlo doesn't restart, which would take the user back to the first step.
  if (provider === 'slack') return bridge().slackConnect('', true);
  if (provider === 'teams') return bridge().teamsConnect();
  return bridge().calendarConnect(provider);
};

const isConnected: Record<Provider, () => Promise<boolean>> = {
  slack: async () => (await bridge().slackStatus()).connected,
  google: async () => (await bridge().calendarStatus()).google.connected,
  outlook: async () => (await bridge().calendarStatus()).outlook.connected,
  teams: async () => (await bridge().teamsStatus()).connected,
};

/** Connects calendars and chats to Tavlo, one at a time. */
export function ConnectRows() {
  const { t } = useLocale();
  const [running, setRunning] = useState<Provider | null>(null);
  const [error, setError] = useState('');
  const connectAlone = async (provider: Provider) => {
    setRunning(provider);
    setError('');
    try {
      await connect(provider);
      return true;
    } catch (failure) {
      if (!isSignInOver(failure)) setError(errorMessageOr(failure, ''));
      return false;
    } finally {
      setRunning(null);
    }
  };

  return (
    <>
      <div>
        {CONNECT_PROVIDERS.map(([provider, name]) => (
          <ConnectRow
            key={provider}
            name={name || t('googleCalendar')}
            {...{ provider, running }}
            onConnect={() => connectAlone(provider)}
          />
        ))}
      </div>
      {error && (
        <p className="error" role="alert">
          {error}
        </p>
      )}
    </>
  );
}

type ConnectRowProps = {
  provider: Provider;
  name: string;
  /** The service to which the user is signing in. */
  running: Provider | null;
  /** Returns whether the service is connected now. */
  onConnect: () => Promise<boolean>;
};

function ConnectRow({ provider, name, running, onConnect }: ConnectRowProps) {
  const { t } = useLocale();
  const [connected, setConnected] = useAnswer(false, isConnected[provider]);
  const nameId = useId();
  const start = async () => {
    if (await onConnect()) setConnected(true);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a layout of its own
    <div className="permission-row" role="group" aria-labelledby={nameId}>
      <ServiceMark service={MARKS[provider]} size={24} />
      <div>
        <b id={nameId}>{name}</b>
      </div>
      {connected ? (
        <span className="granted" role="status">
          <Icon name="check" />
          {t('onboardConnected')}
        </span>
      ) : (
        <Button variant="ghost" disabled={running !== null} onClick={start}>
          {t(running === provider ? 'waitingAuth' : 'onboardConnect')}
        </Button>
      )}
      {running === provider && (
        <Button
          variant="link"
          onClick={() =>
            bridge()
              .cancelSignIns()
              .catch(() => {})
          }
        >
          {t('cancel')}
        </Button>
      )}
    </div>
  );
}
