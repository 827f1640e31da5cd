import { type ReactNode, useState } from 'react';
import {
  BrandMark,
  Button,
  ChoiceRow,
  Field,
  ICON_PATHS,
  Icon,
  IconButton,
  type IconName,
  type Service,
  ServiceMark,
  SlackAddButton,
  showSnack,
} from '../kit';
import { LanguageSelect, useLocale } from '../locale';
import { nothing, SampleLevels, Swatches, TOOLS, Toggle } from './samples';

// --- In the main window ----------------------------------------------------------------------------------------------

export function Controls() {
  const { t } = useLocale();
  const [tab, setTab] = useState('notes');
  const marks = ['slack', 'teams', 'whatsapp', 'google', 'microsoft', 'chatgpt', 'claude', 'grok', 'gemini', 'cursor'];
  return (
    <main className="page" style={{ padding: 32, maxWidth: 1100, margin: 'auto' }}>
      <section className="card">
        <h1>Page heading, set tight and calm</h1>
        <h2>Dialog title</h2>
        <h3>Summary block or card title</h3>
        <p className="subheading">Subheading</p>
        <p>
          Body text with <b>bold words</b>, <code>http://127.0.0.1:4346</code>, <a href="#address">an address</a> and a{' '}
          <Button variant="link">link button</Button>. Zażółć gęślą jaźń. Příliš žluťoučký kůň. İğne, çöp, şık. Съешь
          ещё этих мягких булок. <span lang="ar">تسجيل الشاشة والاجتماعات</span>.{' '}
          <span lang="zh-Hans">录制屏幕和会议</span>。
        </p>
        <p className="quiet own-direction">A quiet line says what is second.</p>
        <p className="kicker">Live transcript (draft)</p>
        <p className="error">Could not save the title.</p>
        <p className="digits">482913</p>
      </section>
      <section className="card">
        <div className="row">
          <Button>Primary</Button>
          <Button variant="ghost">Ghost</Button>
          <Button variant="ghost" on>
            Ghost on
          </Button>
          <Button variant="danger">Danger</Button>
          <Button disabled>Disabled</Button>
          <Button disabled aria-busy>
            <span className="spinner" />
            {t('saving')}
          </Button>
          <Button variant="link">Link</Button>
          <Button variant="link" className="danger">
            {t('quitApp')}
          </Button>
          <Button className="ringed">Ringed</Button>
        </div>
        <div className="row">
          <Button variant="record">
            <span className="lamp" />
            {t('capture')}
          </Button>
          <Button variant="record">
            <span className="lamp lit" />
            {t('recording')}
          </Button>
          <Button variant="record" disabled aria-busy>
            <span className="lamp" />
            {t('meetingProcessingButton')}
          </Button>
          <Button variant="record">
            <span className="lamp lit" />
            {t('showBar')}
          </Button>
          <IconButton name="share" label="Share">
            <span className="count">12</span>
          </IconButton>
          <IconButton name="pin" label="Pin" variant="bare" on />
          <IconButton name="play" label="Play" variant="primary" />
          <IconButton name="trash" label="Delete" variant="danger" />
          <IconButton name="edit" label="Edit" disabled />
        </div>
        <div className="row">
          <Toggle label={t('detectMeetings')} on />
          <Toggle label={t('openAtLogin')} on={false} />
          <ChoiceRow
            value={tab}
            onChange={setTab}
            role="tablist"
            optionRole="tab"
            aria-label="Tabs"
            options={['notes', 'transcript', 'narrate'].map((value) => ({ value, label: value }))}
          />
          <SlackAddButton onClick={nothing} />
        </div>
        <div className="row">
          <Button variant="ghost" onClick={() => showSnack('First toast')}>
            Short toast
          </Button>
          <Button variant="ghost" onClick={() => showSnack('Stays until clicked, <b>markup</b> and all', 0)}>
            Lasting toast
          </Button>
        </div>
        <div className="field-row">
          <Field label={t('email')}>
            <input type="email" placeholder="colleague@example.com" />
          </Field>
          <Field label="Invalid">
            <input type="text" defaultValue="not an address" aria-invalid />
          </Field>
          <Field label="Disabled">
            <input type="text" defaultValue="Fixed by the workspace" disabled />
          </Field>
          <Field label={t('language')}>
            <LanguageSelect />
          </Field>
        </div>
        <div className="row">
          <label className="check">
            <input type="checkbox" defaultChecked /> {t('includeTranscript')}
          </label>
          <label className="check">
            <input type="checkbox" /> {t('audio')}
          </label>
          <label className="check">
            <input type="radio" defaultChecked /> 7 days
          </label>
          <span className="badge">This computer</span>
          <span className="badge online">Online</span>
          <span className="pill info">team</span>
          <span className="pill">personal</span>
          <span className="tag">Design</span>
          <span className="meeting-person-tag">Amira</span>
          <span className="picked">
            <span className="avatar">AH</span>Amira
            <button type="button" aria-label="Remove Amira">
              ×
            </button>
          </span>
          <kbd>Ctrl</kbd>
          <kbd>Shift</kbd>
          <kbd>H</kbd>
        </div>
        <div className="row">
          <span className="spinner" />
          <div style={{ width: 200 }}>
            <progress value={0.62} aria-label="Download" />
          </div>
          <div style={{ width: 200 }}>
            <progress aria-label="Waiting" />
          </div>
          <span className="skeleton" style={{ width: 200, height: 40 }} />
        </div>
        <div className="banner alert" role="alert">
          <p className="own-direction">The on-device model could not write this summary.</p>
          <Button>{t('tavloAiTurnOn')}</Button>
          <Button variant="ghost">{t('localAiFailedDismiss')}</Button>
        </div>
        <div className="banner" role="status">
          <span className="spinner" />
          <p>{t('higherModelDownloading', { percent: 31 })}</p>
          <progress value={0.31} aria-label={t('higherModelDownloading', { percent: 31 })} />
        </div>
      </section>
      <section className="card">
        <div className="row" style={{ gap: 14 }}>
          {(Object.keys(ICON_PATHS) as IconName[]).map((name) => (
            <span key={name} style={{ width: 74, fontSize: 11, textAlign: 'center' }}>
              <span style={{ display: 'grid', placeItems: 'center', height: 32 }}>
                <Icon name={name} size={24} label={name} />
              </span>
              {name}
            </span>
          ))}
        </div>
        <div className="row">
          {(marks as Service[]).map((service) => (
            <ServiceMark key={service} service={service} size={22} />
          ))}
          <BrandMark />
          <BrandMark size="toolbar" />
          <BrandMark size="meeting" />
          <BrandMark size="watermark" />
          <BrandMark size="signin" wink />
        </div>
      </section>
    </main>
  );
}

// --- Over the user's screen -----------------------------------------------------------------------------------------

function Console({ width, height = 72, children }: { width: number; height?: number; children: ReactNode }) {
  return (
    <div style={{ width, height }}>
      <div className="console">{children}</div>
    </div>
  );
}

export function Recorder() {
  const { t } = useLocale();
  const actions = (names: IconName[]) => (
    <div className="row">
      {names.map((name) => (
        <IconButton key={name} variant={name === 'stop' ? 'primary' : 'bare'} name={name} iconSize={24} label={name} />
      ))}
    </div>
  );
  return (
    <div
      className="stack"
      style={{ padding: 40, alignItems: 'center', background: 'linear-gradient(120deg,#fff 50%,#333 50%)' }}
    >
      <div className="row" style={{ gap: 40 }}>
        <div className="countdown" role="status">
          <span>3</span>
        </div>
        <div className="countdown word" role="status">
          <span>{t('countdownGo')}</span>
        </div>
        <div className="recorder-card" role="alert">
          <p>Tavlo may not use the microphone.</p>
          <div className="row">
            <Button>{t('tryAgain')}</Button>
            <Button variant="ghost">Record without microphone</Button>
          </div>
        </div>
      </div>
      <Console width={440}>
        <div className="console-line">
          <span className="lamp lit" />
          <SampleLevels />
          <span className="time">12:07</span>
          {actions(['stop', 'hide', 'draw', 'invite'])}
        </div>
      </Console>
      <Console width={720} height={124}>
        <div className="console-line">
          <span className="lamp" />
          <SampleLevels />
          <span className="time">12:07</span>
          <span className="quiet">{t('paused')}</span>
          {actions(['stop', 'hide', 'draw', 'minimize', 'play', 'snapshot'])}
        </div>
        <div className="console-dock">
          <Button variant="ghost">
            <Icon name="snapshot" />
            Screenshot
          </Button>
          <label className="check">
            <input type="checkbox" defaultChecked />
            Auto screenshots
          </label>
          <label className="check">
            <input type="number" defaultValue={3} />s
          </label>
        </div>
      </Console>
      <Console width={640}>
        <div className="console-line">
          <BrandMark size="meeting" />
          <span className="lamp lit" />
          <SampleLevels />
          <span className="time">0:41</span>
          <span className="quiet">Video · Weekly with the map team</span>
          {actions(['stop', 'hide', 'minimize', 'snapshot'])}
        </div>
      </Console>
      <div className="tool-dock">
        {TOOLS.map((name, i) => (
          <IconButton key={name} variant="bare" name={name} iconSize={22} label={name} on={i === 1} />
        ))}
        <Swatches colours={['#2F7BFF', '#A78BFF', '#1B1F5C', '#FF4D6D']} chosen="#A78BFF" />
      </div>
    </div>
  );
}
