import { useEffect, useState } from 'react';
import { bridge } from '../bridge';
import { errorMessageOr, isSignInOver } from '../error-text';
import { Button, Icon, type Service, ServiceMark } from '../kit';
import { useLocale } from '../locale';

/** The names are the services' own and the same in every language. */
const CONNECT_PROVIDERS = [
  ['slack', 'Slack'],
  ['google', 'Google Calendar'],
  ['outlook', 'Outlook'],
  ['teams', 'Microsoft Teams'],
] as const;

type Provider = (typeof CONNECT_PROVIDERS)[number][0];

const MARKS: Record<Provider, Service> = { slack: 'slack', google: 'google', outlook: 'microsoft', teams: 'teams' };

const connect = (provider: Provider): Promise<unknown> => {
  // A restart would take the user back to the first step.
  if (provider === 'slack') return bridge().slackConnect('', true);
  if (provider === 'teams') return bridge().teamsConnect();
  return bridge().calendarConnect(provider);
};

async function connectedNow(): Promise<Provider[]> {
  const nothing = () => null;
  const [slack, calendars, teams] = await Promise.all([
    bridge().slackStatus().catch(nothing),
    bridge().calendarStatus().catch(nothing),
    bridge().teamsStatus().catch(nothing),
  ]);
  const known = { slack, google: calendars?.google, outlook: calendars?.outlook, teams };
  return CONNECT_PROVIDERS.map(([provider]) => provider).filter((provider) => known[provider]?.connected);
}

/** Calendars and chats that Tavlo can work with, one sign-in at a time. */
export function ConnectRows() {
  const { t } = useLocale();
  const [connected, setConnected] = useState<Provider[]>([]);
  const [running, setRunning] = useState<Provider | null>(null);
  const [error, setError] = useState('');
  useEffect(() => {
    let isOpen = true;
    void connectedNow().then((found) => isOpen && setConnected(found));
    return () => {
      isOpen = false;
    };
  }, []);

  const start = async (provider: Provider) => {
    if (running) return;
    setRunning(provider);
    setError('');
    try {
      await connect(provider);
      setConnected((known) => [...known, provider]);
    } catch (failure) {
      if (!isSignInOver(failure)) setError(errorMessageOr(failure, ''));
    }
    setRunning(null);
  };

  return (
    <>
      <div>
        {CONNECT_PROVIDERS.map(([provider, name]) => (
          <div key={provider} className="permission-row">
            <ServiceMark service={MARKS[provider]} size={24} />
            <div>
              <b>{name}</b>
            </div>
            {connected.includes(provider) ? (
              <span className="granted">
                <Icon name="check" />
                {t('onboardConnected')}
              </span>
            ) : (
              <Button variant="ghost" disabled={running !== null} onClick={() => start(provider)}>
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
