import { summaryVendorId } from '../../account/connections-patch';
import { bridge } from '../bridge';
import { Button, showSnack } from '../kit';
import { useLocale } from '../locale';
import type { SettingsCardProps } from './card';
import { ConnectedAppRow, supplierOf } from './connected-app-row';
import { ApiKey } from './own-credentials';

/** AI services for which the user has their own key. */

const VENDORS = {
  openai: {
    title: 'ChatGPT',
    info: 'chatgptInfo',
    help: 'openaiHelp',
    base: 'https://api.openai.com/v1',
    model: 'gpt-4o-mini',
  },
  claude: {
    title: 'Claude',
    info: 'claudeInfo',
    help: 'claudeHelp',
    base: 'https://api.anthropic.com/v1',
    model: 'claude-3-5-sonnet-latest',
  },
} as const;
const CURSOR_MODEL = 'composer-2.5';
const CURSOR_INTEGRATIONS = 'https://cursor.com/dashboard?tab=integrations';

type OwnKeyProps = SettingsCardProps & { panelOpen: boolean; onPanel: (open: boolean) => void };

/** An AI service that writes summaries. Both vendors share one setting for the key, so only one can be connected. */
export function SummaryVendorRow({ vendor, ...props }: OwnKeyProps & { vendor: keyof typeof VENDORS }) {
  const { settings, save, change, panelOpen, onPanel } = props;
  const { t } = useLocale();
  const { title, info, help, base, model } = VENDORS[vendor];
  const connected = summaryVendorId(settings) === vendor;
  const toggle = () => onPanel(!panelOpen);

  const saveKey = async (summaryApiKey: string) => {
    if (!summaryApiKey && !connected) return showSnack(t('addApiKey'));
    // A model of the other vendor doesn't exist here.
    const summaryModel = (connected && settings.summaryModel) || model;
    await save({ summaryApiBase: base, summaryModel, ...(summaryApiKey && { summaryApiKey }) });
    onPanel(false);
  };
  const disconnect = () => {
    change({ summaryApiKey: '', summaryApiBase: VENDORS.openai.base, summaryModel: VENDORS.openai.model });
    onPanel(false);
  };
  return (
    <ConnectedAppRow
      service={vendor}
      title={title}
      info={t(info)}
      connected={connected}
      supplier={supplierOf(vendor, settings, t)}
      panelOpen={panelOpen}
      onTogglePanel={toggle}
      onConnect={toggle}
      onDisconnect={disconnect}
      panel={
        <>
          <p className="quiet">{t(help)}</p>
          <ApiKey isSaved={connected} onSave={saveKey} onDisconnect={disconnect} />
        </>
      }
    />
  );
}

export function CursorRow({ settings, save, change, panelOpen, onPanel }: OwnKeyProps) {
  const { t } = useLocale();
  const connected = Boolean(settings.cursorApiKeySet);
  const toggle = () => onPanel(!panelOpen);

  const saveKey = async (typed: string) => {
    const cursorApiKey = typed.trim();
    if (!cursorApiKey && !connected) return showSnack(t('pasteCursorKey'));
    const cursorModel = settings.cursorModel?.trim() || CURSOR_MODEL;
    await save({ cursorModel, ...(cursorApiKey && { cursorApiKey }) });
    onPanel(false);
  };
  const disconnect = () => {
    change({ cursorApiKey: '', cursorModel: CURSOR_MODEL });
    onPanel(false);
  };
  return (
    <ConnectedAppRow
      service="cursor"
      title="Cursor"
      info={t('cursorInfo')}
      connected={connected}
      panelOpen={panelOpen}
      onTogglePanel={toggle}
      onConnect={toggle}
      onDisconnect={disconnect}
      panel={
        <>
          <p className="quiet">
            {t('cursorKeyHelp')}{' '}
            <Button variant="link" onClick={() => void bridge().openLink(CURSOR_INTEGRATIONS)}>
              {t('cursorIntegrations')}
            </Button>
            .
          </p>
          <ApiKey isSaved={connected} onSave={saveKey} onDisconnect={disconnect} />
        </>
      }
    />
  );
}
