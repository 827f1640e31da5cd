/*
 * Draws screens, dialogs and single controls of the application with fixed sample content, so
 * their looks can be seen without live data behind them. The scene components take no props and
 * are gathered by name in the exported map at the end. Main-window scenes pass their content to
 * one shared frame, and dialog scenes render a whole other scene first and put the dialog after
 * it. Sample recordings and drawn pictures come from the samples module, and texts come either
 * from the locale context or as literals in the markup. Handlers are mostly one shared no-op, so a
 * scene generally stays in the state it was written to show.
 */
import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import { LanguageSelect, useLocale } from '../locale';
import {
  BrandMark,
  Button,
  ChoiceRow,
  ConfirmDialog,
  Field,
  ICON_PATHS,
  Icon,
  IconButton,
  type IconName,
  Modal,
  type Service,
  ServiceMark,
  SlackAddButton,
  showSnack,
  ToggleState,
} from '.';
import { SAMPLES, SampleLevels, SampleWaveform, samplePicture } from './kit-samples';

/**
 * Stands in wherever a control is given a handler but the scene has nothing to do: closing a
 * modal, confirming, cancelling or picking a choice. The values beside it are constants, so such a
 * click changes no state here. A scene that should react needs its own state, as the tab row in
 * Controls has.
 */
const nothing = () => {};
const picture = (i: number) => samplePicture(SAMPLES[i % SAMPLES.length]?.colours ?? []);

// --- The frame of the main window -----------------------------------------------------------------------------------

type FrameProps = { page: 'captures' | 'meetings' | 'settings'; wide?: boolean; ringed?: string; children: ReactNode };

/**
 * Scenes that show the main window put their content in here as children. `page` marks the current
 * place in the header, and `wide` is on unless a scene passes false, as Agenda and Settings do.
 * `ringed` is compared with 'captures', 'meetings' and 'record'; as its type is a plain string, a
 * misspelt value compiles and simply rings nothing.
 */
function Frame({ page, wide = true, ringed, children }: FrameProps) {
  // `t` comes from the locale context through a hook, so this call has to stay at the top level of
  // the component and run on every render. Texts written as literals, such as the workspace name,
  // stay the same in whatever language is chosen.
  const { t } = useLocale();
  // One name does three jobs: it is compared with `page`, compared with `ringed`, and used as the
  // translation key. This works only while the page names and the text keys are the same words.
  // With page 'captures' and ringed 'record', nav('captures') gives a button that is on and has an
  // empty class name, and nav('meetings') gives one that is neither on nor ringed.
  const nav = (name: 'captures' | 'meetings') => (
    <Button variant="ghost" on={page === name} className={ringed === name ? 'ringed' : ''}>
      {t(name)}
    </Button>
  );
  // The record button reads its text from `page`: 'meetings' gives t('recordMeeting'), while both
  // 'captures' and 'settings' give t('capture'). The settings icon is lit by the same prop, so on
  // that page neither of the two navigation buttons is on. The workspace button announces a closed
  // menu through aria-expanded, and no menu is drawn for it. The launcher comes after the main
  // area, outside the scrolled content passed as children.
  return (
    <div className="app">
      <header className="top-bar">
        <div className="brand">
          <BrandMark />
          <span>Tavlo</span>
        </div>
        <nav className="nav-row">
          {nav('captures')}
          {nav('meetings')}
        </nav>
        <span className="spacer" />
        <IconButton variant="bare" name="export" iconSize={24} label={t('sync')} />
        <button type="button" className="workspace-button" aria-haspopup="menu" aria-expanded={false}>
          <small>{t('workspace')}</small>
          <b>Northwind Studio</b>
          <span className="pill info">team</span>
          <Icon name="expand" size={16} />
        </button>
        <IconButton variant="bare" name="invite" iconSize={22} label={t('inviteMember')} />
        <Button variant="record" className={ringed === 'record' ? 'ringed' : ''}>
          <span className="lamp" />
          {t(page === 'meetings' ? 'recordMeeting' : 'capture')}
        </Button>
        <IconButton variant="bare" name="settings" iconSize={24} label={t('settings')} on={page === 'settings'} />
      </header>
      <main className={wide ? 'stage wide' : 'stage'}>{children}</main>
      <div className="ask-launcher">
        <BrandMark size="watermark" />
      </div>
    </div>
  );
}

/**
 * Shared by the grid scene, the list scene and the empty library behind the tour. The caller
 * states which layout is in use; the toolbar keeps no state, so pressing the other icon does not
 * switch anything.
 */
function LibraryToolbar({ layout }: { layout: 'grid' | 'list' }) {
  const { t } = useLocale();
  // `as const` keeps 'list' and 'grid' as literal types, so that the same word can be the React
  // key, the icon name and the value compared with `layout`. The look and aria-pressed come from
  // the same comparison and cannot drift apart. With layout 'list', the first button is on and
  // labelled t('listView'), the second is off and labelled t('gridView'). The search input is
  // uncontrolled: it accepts typing but filters nothing.
  return (
    <div className="library-toolbar">
      <div className="search-field">
        <input type="search" placeholder={t('searchRecordings')} aria-label={t('searchRecordings')} />
      </div>
      <div className="choice-group">
        {(['list', 'grid'] as const).map((name) => (
          <IconButton
            key={name}
            variant="bare"
            name={name}
            label={t(name === 'list' ? 'listView' : 'gridView')}
            on={layout === name}
            aria-pressed={layout === name}
          />
        ))}
      </div>
    </div>
  );
}

// --- Library --------------------------------------------------------------------------------------------------------

function Library() {
  // This scene also serves as the backdrop for Onboarding, Setup and Confirm, so a change here
  // shows behind those dialogs too.
  const { t } = useLocale();
  // The position in SAMPLES decides what a card shows, so reordering the samples moves these
  // cases. Index 4, the fifth card, gets an empty span in place of a picture, which shows a cover
  // without an image. Even positions (0, 2, 4 and so on) carry the notes icon. The tag row is left
  // out when a sample is neither online nor tagged, so no empty row takes up space. Titles are the
  // React keys and must therefore be unique.
  return (
    <Frame page="captures">
      <div className="banner" role="status" aria-busy="true">
        <span className="spinner" />
        <p>{t('meetingGeneratingSummary')} — Design review</p>
        <Button variant="ghost">{t('showBar')}</Button>
      </div>
      <div className="page">
        <LibraryToolbar layout="grid" />
        <div className="library-grid">
          {SAMPLES.map(({ title, facts, tags, shared, online }, i) => (
            <article key={title} className="recording-card">
              <button type="button" className="cover" aria-label={title}>
                {i === 4 ? <span className="thumb" /> : <img className="thumb" src={picture(i)} alt="" />}
              </button>
              <div className="cover-actions">
                <IconButton name="share" label={shared ? t('sharedWithCount', { count: shared }) : t('share')}>
                  {shared && <span className="count">{shared}</span>}
                </IconButton>
                <IconButton name="trash" className="danger" label={t('delete')} />
              </div>
              <b className="recording-title">{title}</b>
              <p className="facts">
                {facts}
                {i % 2 === 0 && <Icon name="paragraph" size={14} label={t('notes')} />}
              </p>
              {(online || tags.length > 0) && (
                <div className="tag-row">
                  {online && <span className="badge online">Online until 18 Mar</span>}
                  {tags.map((tag) => (
                    <span key={tag} className="tag">
                      {tag}
                    </span>
                  ))}
                </div>
              )}
            </article>
          ))}
        </div>
      </div>
    </Frame>
  );
}

/**
 * The sample notes under a recording, used by both List and Meeting. It takes no props, so the two
 * scenes show the same conversation whatever title stands above it.
 */
function Thread() {
  const { t } = useLocale();
  // The three summary blocks differ by class: the plain one, `decisions` and `actions`, each with
  // its own heading and list. Below them the pinned note stands before the unpinned one although
  // it is older, one hour against just now. Pin state is given twice and must be changed together:
  // the label says what a press would do ('Unpin'), while aria-pressed says what holds now (true).
  return (
    <div className="note-thread">
      <div className="summary-bubble">
        <section className="summary-block">
          <h3>{t('summary')}</h3>
          <ul className="items">
            <li>
              <span className="marker" />
              <span>
                The first start now takes three steps. <span className="person-tag">Amira</span> showed them on a clean
                machine.
              </span>
            </li>
          </ul>
        </section>
        <section className="summary-block decisions">
          <h3>Decisions</h3>
          <ul className="items">
            <li>
              <span className="marker" />
              <span>Camera stays optional.</span>
            </li>
          </ul>
        </section>
        <section className="summary-block actions">
          <h3>Action items</h3>
          <ul className="items">
            <li>
              <span className="marker" />
              <span>
                <span className="person-tag">Tomasz</span> writes the help page.
              </span>
            </li>
          </ul>
        </section>
        <div className="note-meta">
          <span>2 hours ago</span>
          <Button variant="link">Edit</Button>
        </div>
      </div>
      <div className="note-bubble pinned">
        <p>Ask legal about the wording on the second card.</p>
        <div className="note-meta">
          <span>1 hour ago</span>
          <IconButton variant="bare" name="pin" iconSize={14} label="Unpin" aria-pressed />
        </div>
      </div>
      <div className="note-bubble">
        <p>The button text is cut off in Polish.</p>
        <div className="note-meta">
          <span>just now</span>
          <IconButton variant="bare" name="pin" iconSize={14} label="Pin" aria-pressed={false} />
        </div>
      </div>
    </div>
  );
}

/**
 * Children are placed before the text box, which lets a scene add its own button: Editor passes a
 * transcribe button, Meeting an attach button, and List passes none.
 */
function Composer({ children }: { children?: ReactNode }) {
  const { t } = useLocale();
  // The editing area is a plain paragraph holding the placeholder text, not a real input, so
  // nothing can be typed. That matches the add button, which is fixed as disabled, the state of an
  // empty note.
  return (
    <form className="composer">
      {children}
      <div className="text-box">
        <div className="markdown-editor compact">
          <p className="placeholder">{t('addNotePlaceholder')}</p>
        </div>
        <IconButton variant="primary" name="arrow" label={t('addNote')} disabled />
      </div>
    </form>
  );
}

/**
 * Shows the list layout with one recording opened beside it. The first row is marked as chosen and
 * the detail card takes its facts from the same first sample.
 */
function List() {
  const { t } = useLocale();
  // The title in the detail card is literal text, while the facts under it are read from
  // SAMPLES[0]. Putting another sample first would change the highlighted row and the facts but
  // leave the title behind, so both places need the same edit. The optional chaining lets the card
  // render without facts when there are no samples. Unlike the grid, every row here gets a drawn
  // picture, and tags appear just in the detail card.
  return (
    <Frame page="captures">
      <div className="page">
        <LibraryToolbar layout="list" />
        <div className="library-list">
          <div className="recording-list">
            {SAMPLES.map(({ title, facts, online }, i) => (
              <div key={title} className={i === 0 ? 'recording-row on' : 'recording-row'}>
                <button type="button">
                  <img className="thumb manage-thumb" src={picture(i)} alt="" />
                  <div>
                    <b className="recording-title">{title}</b>
                    <p className="facts">{facts}</p>
                    {online && <span className="badge online">Online until 18 Mar</span>}
                  </div>
                </button>
                <IconButton variant="bare" name="share" label={t('share')} />
                <IconButton variant="bare" name="trash" label={t('delete')} />
              </div>
            ))}
          </div>
          <section className="card recording-detail">
            <button type="button" className="editable-title">
              Onboarding walkthrough
              <Icon name="edit" size={16} label="Edit title" />
            </button>
            <p className="facts">{SAMPLES[0]?.facts}</p>
            <div className="tag-row">
              {['Design', 'Onboarding'].map((tag) => (
                <button type="button" key={tag} className="tag" title={t('removeTag')}>
                  {tag}
                </button>
              ))}
              <Button variant="link">{t('addATag')}</Button>
            </div>
            <div className="row">
              <Button variant="ghost">
                <Icon name="edit" />
                {t('openInEditor')}
              </Button>
              <Button variant="ghost">
                <Icon name="share" />
                {t('shareToSlack')}
              </Button>
              <IconButton variant="danger" name="trash" label={t('delete')} />
            </div>
            <ChoiceRow
              value="notes"
              role="group"
              aria-label={t('captureNotes')}
              onChange={nothing}
              options={[
                { value: 'notes', label: t('notes') },
                { value: 'transcript', label: t('transcript') },
              ]}
            />
            <Thread />
            <Composer />
          </section>
        </div>
      </div>
    </Frame>
  );
}

// --- Editor ---------------------------------------------------------------------------------------------------------

const TOOLS: IconName[] = ['pen', 'highlighter', 'rect', 'text', 'eraser', 'clear'];
/**
 * The colours of the editor's tool bar. Editor passes the first entry as the chosen one by
 * repeating its text, so when that entry is edited the `chosen` value there has to be edited as
 * well, in the same spelling. Recorder and Settings pass their own lists.
 */
const SWATCHES = ['#00C2FF', '#5B35FF', '#FF4B4B', '#9DF41C', '#F5F8FF'];

/**
 * Turns a list of colours into a choice row. `chosen` should be one of `colours`, written the same
 * way, since it is handed on as the row's value. Colours should not repeat, because each one is
 * the value that identifies its option.
 */
function Swatches({ colours, chosen }: { colours: string[]; chosen: string }) {
  // Each colour string is used three times: '#5B35FF' becomes the option's value, its accessible
  // name and the CSS custom property `--swatch`, which is how the colour reaches the stylesheet.
  // The visible label is left blank, so without the aria-label a screen reader would have no name
  // to read. Casting the key to string is what lets TypeScript accept a custom property in a style
  // object, whose type does not list such names.
  return (
    <ChoiceRow
      className="swatches"
      value={chosen}
      onChange={nothing}
      options={colours.map((value) => ({
        value,
        label: '',
        className: 'swatch',
        style: { ['--swatch' as string]: value },
        'aria-label': value,
      }))}
    />
  );
}

/**
 * Shows one recording opened for editing, with player, drawing tools and transcript. Share renders
 * this scene behind its dialog.
 */
function Editor() {
  const { t } = useLocale();
  // The large picture is requested at 1280 by 720 through samplePicture directly, because the
  // `picture` helper passes no size. The player time and the transcript belong together: 1:36 lies
  // after the line stamped 1:31 and before the one at 1:52, so the line at index 1 carries the
  // `current` class. When the time or the stamps change, that index has to follow. The stamps are
  // also the React keys, so two lines cannot share one. Among the tools the first, the pen, is
  // shown as picked.
  return (
    <Frame page="captures">
      <div className="page">
        <div className="page-head">
          <IconButton variant="bare" name="back" iconSize={20} label={t('back')} />
          <button type="button" className="editable-title">
            Onboarding walkthrough
            <Icon name="edit" size={16} label="Edit title" />
          </button>
          <div className="tag-row">
            <span className="badge">This computer</span>
            <button type="button" className="tag">
              Design
            </button>
            <Button variant="link">{t('addATag')}</Button>
            <span className="suggested-tag">
              <button type="button" aria-label={t('addTagNamed', { name: 'Tutorial' })}>
                <Icon name="check" size={14} />
              </button>
              Tutorial
            </span>
          </div>
          <span className="spacer" />
          <Button variant="ghost">
            <Icon name="share" />
            {t('share')}
          </Button>
        </div>
        <div className="editor">
          <div>
            <div className="player-frame">
              <img src={samplePicture(SAMPLES[0]?.colours ?? [], 1280, 720)} alt="" width="100%" />
              <SampleLevels className="on-player" />
            </div>
            <div className="player-controls">
              <IconButton variant="primary" name="play" iconSize={20} label="Play" />
              <SampleWaveform />
              <span className="time">1:36 / 4:12</span>
              <Button variant="ghost" aria-haspopup="listbox">
                1×
              </Button>
            </div>
            <div className="tool-bar">
              {TOOLS.map((name, i) => (
                <IconButton key={name} variant="bare" name={name} label={name} on={i === 0} />
              ))}
              <Swatches colours={SWATCHES} chosen="#00C2FF" />
              <span className="spacer" />
              <Button variant="ghost">
                <Icon name="timer" />
                {t('showFor')} 3 s
              </Button>
              <Button variant="ghost">
                <Icon name="export" />
                Export
              </Button>
            </div>
          </div>
          <aside className="editor-side card">
            <div className="editor-panel has-transcribe">
              <div className="row">
                <ChoiceRow
                  value="prose"
                  onChange={nothing}
                  options={[
                    { value: 'notes', label: 'Notes' },
                    { value: 'prose', label: 'Transcription' },
                  ]}
                />
                <ChoiceRow value="" onChange={nothing} options={[{ value: 'narration', label: 'Narrate' }]} />
              </div>
              <div className="panel-body transcript">
                {[
                  ['0:04', 'Welcome. This is what somebody sees who starts the program for the first time.'],
                  ['1:31', 'Here we ask for the screen and the microphone, and say why.'],
                  ['1:52', 'The camera can wait. Nobody needs it for a first try.'],
                ].map(([time, text], i) => (
                  <p key={time} className={i === 1 ? 'current' : ''}>
                    <button type="button" className="stamp">
                      {time}
                    </button>
                    <b>Amira: </b>
                    {text}
                  </p>
                ))}
              </div>
              <Composer>
                <Button variant="ghost">{t('transcribe')}</Button>
              </Composer>
            </div>
          </aside>
        </div>
      </div>
    </Frame>
  );
}

// --- Meetings -------------------------------------------------------------------------------------------------------

function People({ names }: { names: string[] }) {
  // The avatar letters are the first two characters of the name in capitals, not the initials of
  // first and last name: a name starting with 'Jo' gives 'JO' even when a surname follows. A
  // one-letter name gives one letter and an empty name an empty circle. The avatar is hidden from
  // assistive technology because the full name is read right after it. Names act as keys, so a
  // list must not hold the same name twice.
  return (
    <div className="people">
      {names.map((name) => (
        <span key={name}>
          <span className="avatar" aria-hidden="true">
            {name.slice(0, 2).toUpperCase()}
          </span>
          {name}
        </span>
      ))}
    </div>
  );
}

/**
 * Puts the different states of a meeting on one page: running, being processed, failed and
 * finished. Ask uses the whole page as its backdrop.
 */
function Agenda() {
  const { t } = useLocale();
  // `wide` is false here, so the main area gets the class `stage` without `wide`. In the keep
  // panel the boxes start from their index: audio at 0 is unchecked, while transcript, notes and
  // summary are checked. They use defaultChecked and are thus uncontrolled, so a viewer can tick
  // them although the scene holds no state. The state of an entry is carried by the class of its
  // article (`live`, `processing-card`, `failed`), with the matching text and buttons written out
  // by hand in each one.
  return (
    <Frame page="meetings" wide={false}>
      <div className="page">
        <div className="page-head">
          <h1>{t('meetings')}</h1>
          <ChoiceRow
            value="audio"
            role="group"
            aria-label={t('autoRecord')}
            group
            leading={<span className="quiet">{t('autoRecord')}</span>}
            onChange={nothing}
            options={[
              { value: 'off', label: t('off') },
              { value: 'audio', label: t('audio') },
              { value: 'video', label: t('video') },
            ]}
          />
        </div>
        <section className="keep-panel">
          <h2>{t('whatKeep')}</h2>
          <p>{t('keepUncheck', { title: 'Design review' })}</p>
          <div className="row">
            {(['audio', 'transcript', 'notes', 'summary'] as const).map((name, i) => (
              <label key={name} className="check">
                <input type="checkbox" defaultChecked={i > 0} />
                {t(name)}
              </label>
            ))}
            <span className="spacer" />
            <Button>{t('keepSelected')}</Button>
          </div>
        </section>
        <div className="agenda">
          <section className="agenda-day">
            <h2>{t('today')}</h2>
            <article className="agenda-item live">
              <span className="time">14:00 – 14:45</span>
              <div>
                <button type="button" className="agenda-title">
                  Weekly with the map team
                </button>
                <p className="facts">{t('inProgress')} · zoom · Room 3</p>
                <People names={['Amira Haddad', 'Tomasz Król', 'Jonas']} />
              </div>
              <div className="row">
                <Button>{t('joinMeeting')}</Button>
              </div>
            </article>
            <article className="processing-card">
              <span className="time">11:30</span>
              <div>
                <b className="agenda-title">
                  <span className="spinner" />
                  {t('meetingProcessingTitlePending')}
                </b>
                <p className="processing-line">{t('meetingIdentifyingSpeakers')}</p>
              </div>
            </article>
            <article className="agenda-item failed">
              <span className="time">09:00 – 09:32</span>
              <div>
                <button type="button" className="agenda-title">
                  Interview, second round
                </button>
                <p className="error">{t('meetingProcessingFailed')}</p>
                <p className="facts">The speech model could not be loaded.</p>
                <div className="row">
                  <Button>{t('tryAgain')}</Button>
                  <Button variant="ghost">{t('localAiFailedAction')}</Button>
                  <Button variant="ghost">{t('localAiFailedDismiss')}</Button>
                </div>
              </div>
            </article>
          </section>
          <section className="agenda-day">
            <h2>Yesterday</h2>
            <article className="agenda-item">
              <span className="time">16:15 – 16:58</span>
              <div>
                <button type="button" className="agenda-title">
                  Contract with the printers
                </button>
                <p className="facts">{t('recordedDuration', { duration: '43:10' })} · Transcript · Summary</p>
              </div>
              <div className="row">
                <IconButton variant="bare" name="trash" label={t('delete')} />
              </div>
            </article>
          </section>
        </div>
      </div>
    </Frame>
  );
}

/**
 * The page of one finished meeting: summary and notes on the left, participants and media in a
 * side column. It shares Thread and Composer with the recording scenes, so a change to those shows
 * up here as well.
 */
function Meeting() {
  const { t } = useLocale();
  // The participants' initials sit in a second array read by the same index, so both arrays must
  // keep the same length and order; a fourth name without a fourth entry would get a blank avatar.
  // Index 2 plays the speaker who is not yet confirmed, and it alone gets the 'possibly' note and
  // the confirm button, while the rename button is on all three rows. Among the shots the skeleton
  // span has no picture to give it a shape, so it sets its own 16 to 10 ratio.
  return (
    <Frame page="meetings">
      <div className="page">
        <div className="page-head">
          <IconButton variant="bare" name="back" iconSize={20} label={t('back')} />
          <button type="button" className="editable-title">
            Weekly with the map team
            <Icon name="edit" size={16} label="Edit title" />
          </button>
          <div className="tag-row">
            <button type="button" className="tag">
              Maps
            </button>
            <Button variant="link">{t('addATag')}</Button>
          </div>
          <span className="spacer" />
          <Button variant="ghost">{t('onlineLink')}</Button>
          <Button variant="ghost">{t('sendToAi')}</Button>
        </div>
        <div className="meeting">
          <section className="card">
            <div className="row">
              <h3>{t('summary')}</h3>
              <span className="spacer" />
              <Button variant="link">Show transcript</Button>
            </div>
            <Thread />
            <Composer>
              <IconButton name="plus" label={t('attachFile')} aria-haspopup="menu" />
            </Composer>
          </section>
          <aside className="side-rail" aria-label={t('meetingSide')}>
            <section className="card">
              <h3>{t('participants')}</h3>
              <div>
                {['Amira Haddad', 'Tomasz Król', 'Speaker 3'].map((name, i) => (
                  <div key={name} className="participant">
                    <span className="avatar" aria-hidden="true">
                      {['AH', 'TK', 'S3'][i]}
                    </span>
                    <span>
                      {name} {i === 2 && <span className="quiet">({t('participantPossibly')})</span>}
                    </span>
                    {i === 2 && (
                      <IconButton
                        variant="bare"
                        className="small"
                        name="check"
                        label={t('participantConfirm', { name })}
                      />
                    )}
                    <IconButton
                      variant="bare"
                      className="small"
                      name="pen"
                      iconSize={16}
                      label={t('participantNameThis', { name })}
                    />
                  </div>
                ))}
              </div>
              <Button variant="link">{t('participantAddSpeaker')}</Button>
            </section>
            <section className="card">
              <h3>{t('media')}</h3>
              <div className="audio-player">
                <IconButton variant="primary" name="pause" label="Pause" />
                <SampleWaveform played={0.2} />
                <span className="time quiet">8:12</span>
              </div>
              <div className="shots">
                <img src={picture(1)} alt="" />
                <img src={picture(2)} alt="" />
                <span className="skeleton" style={{ aspectRatio: '16 / 10' }} />
                <img src={picture(3)} alt="" />
              </div>
            </section>
          </aside>
        </div>
      </div>
    </Frame>
  );
}

// --- Settings -------------------------------------------------------------------------------------------------------

function Toggle({ label, on, disabled }: { label: string; on: boolean; disabled?: boolean }) {
  // The single `on` value feeds the button's look, aria-pressed and the drawn switch, so what is
  // seen and what is announced agree. No click handler is attached: the button can be pressed but
  // stays as the caller set it. Leaving out `disabled` passes undefined, which leaves the button
  // enabled.
  return (
    <Button variant="ghost" on={on} aria-pressed={on} disabled={disabled}>
      {label}
      <ToggleState on={on} />
    </Button>
  );
}

/**
 * Shows the account tab as selected, but the page below also holds cards for recording, phone and
 * language, so that they can all be viewed without switching tabs.
 */
function Settings() {
  const { t } = useLocale();
  // Each entry holds the service for the mark, the name, the help text and whether it is
  // connected. The list is built inside the component because the texts need `t`, so it is rebuilt
  // with them when the language changes. The written tuple type keeps the four positions apart;
  // without it TypeScript would infer arrays of mixed strings and booleans, and the destructuring
  // below would lose its types.
  const apps: [Service, string, string, boolean][] = [
    ['google', t('googleCalendar'), t('googleCalendarInfo'), true],
    ['microsoft', t('microsoftTeams'), t('teamsInfo'), false],
    ['openai', 'ChatGPT', t('chatgptInfo'), false],
  ];
  // The last element of each app entry picks both the line and the button. The first entry is
  // connected, so its help text is not shown: it gets the 'connected as' line and a danger button
  // to disconnect, while the other two show their help and a primary connect button. Slack has a
  // row written by hand because it uses its own add button and carries a badge. The note inside
  // the quality row describes 'balanced', so it has to change together with that row's value. The
  // secret field shows a placeholder and has no value.
  return (
    <Frame page="settings" wide={false}>
      <div className="page settings">
        <ChoiceRow
          value="account"
          role="tablist"
          optionRole="tab"
          aria-label={t('settings')}
          onChange={nothing}
          options={[
            { value: 'account', label: t('account') },
            { value: 'general', label: t('general') },
            { value: 'miscellaneous', label: t('miscellaneous') },
          ]}
        />
        <section className="card">
          <h2>{t('connectApps')}</h2>
          <p className="quiet">{t('connectAppsHelp')}</p>
          <div>
            <div className="setting-row">
              <div>
                <div className="row">
                  <ServiceMark service="slack" />
                  <b>Slack</b>
                  <span className="badge">{t('workspace')}</span>
                </div>
                <p className="quiet">{t('slackInfo')}</p>
              </div>
              <SlackAddButton onClick={nothing} />
            </div>
            {apps.map(([service, name, info, connected]) => (
              <div key={service} className="setting-row">
                <div>
                  <div className="row">
                    <ServiceMark service={service} />
                    <b>{name}</b>
                  </div>
                  <p className="quiet">{connected ? t('connectedAs', { name: 'amira@northwind.example' }) : info}</p>
                </div>
                <Button variant={connected ? 'danger' : 'primary'}>{t(connected ? 'disconnect' : 'connect')}</Button>
              </div>
            ))}
          </div>
          <div className="manage-panel">
            <p>
              {t('redirect')}: <code>http://127.0.0.1:4346/google/callback</code>
            </p>
            <div className="field-row">
              <Field label={t('clientId')}>
                <input type="text" defaultValue="4471-tavlo" />
              </Field>
              <Field label={t('clientSecret')}>
                <input type="password" placeholder={t('saved')} />
              </Field>
              <Button variant="ghost">{t('save')}</Button>
            </div>
          </div>
        </section>
        <section className="card">
          <h2>{t('recording')}</h2>
          <p className="quiet">{t('recordingHelp')}</p>
          <ChoiceRow
            value="balanced"
            role="group"
            aria-label={t('videoQuality')}
            group
            leading={<span className="subheading">{t('videoQuality')}</span>}
            onChange={nothing}
            options={[
              { value: 'compact', label: t('compact') },
              { value: 'balanced', label: t('balanced') },
              { value: 'sharp', label: t('sharp') },
            ]}
          >
            <span className="quiet">{t('balancedNote')}</span>
          </ChoiceRow>
          <div className="row">
            <Toggle label={t('zoom')} on />
            <Toggle label={t('detectMeetings')} on={false} />
            <Toggle label={t('syncToCloud')} on={false} disabled />
          </div>
          <Swatches colours={['#9DF41C', '#00C2FF', '#2F7BFF', '#5B35FF', '#FF4D6D', '#FFB020']} chosen="#9DF41C" />
        </section>
        <section className="card">
          <h2>{t('receiveFromPhone')}</h2>
          <p className="quiet">{t('receiveFromPhoneHelp')}</p>
          <p className="subheading">{t('pairCode')}</p>
          <p className="digits">482913</p>
        </section>
        <section className="card">
          <h2>{t('language')}</h2>
          <p className="quiet">{t('languageHelp')}</p>
          <LanguageSelect />
        </section>
      </div>
    </Frame>
  );
}

// --- Before the application -----------------------------------------------------------------------------------------

function SignIn() {
  // This screen comes before the main window, so it does without Frame and brings its own main
  // element.
  const { t } = useLocale();
  // Three moments are shown together: the sign-in buttons are disabled, the waiting line spins,
  // and the error of a timed-out attempt stands below. Cancel is left enabled, being the way out
  // while waiting. The roles differ on purpose: `status` is announced politely, while `alert`
  // interrupts. The error sentence is a literal and stays English in other languages.
  return (
    <main className="signin">
      <div className="signin-card">
        <div className="lockup">
          <BrandMark size="signin" wink />
          <span>Tavlo</span>
        </div>
        <h1>{t('signInWelcome')}</h1>
        <div className="row">
          <Button disabled>{t('signIn')}</Button>
          <Button variant="ghost" disabled>
            {t('createAccount')}
          </Button>
        </div>
        <div className="row">
          <p className="status-line" role="status">
            <span className="spinner" />
            {t('waitingAuth')}
          </p>
          <Button variant="ghost">{t('cancel')}</Button>
        </div>
        <p className="error" role="alert">
          The sign-in wait timed out. You can try again.
        </p>
      </div>
    </main>
  );
}

/**
 * Lays the permission step of the first start over the library. The dialog is plain markup with
 * its own backdrop element rather than the imported Modal, so no close handler is involved.
 */
function Onboarding() {
  const { t } = useLocale();
  // The order of these rows matters, because the markup below picks the pill style and the button
  // by index. The badge text, in contrast, travels with its row. The cast gives each row a tuple
  // type, so that the first element is accepted as an icon name and not just as a string.
  const rows = [
    ['screen', t('onboardScreen'), t('onboardScreenHelp'), t('onboardNeeded')],
    ['mic', t('onboardMic'), t('onboardMicHelp'), t('onboardNeeded')],
    ['cam', t('onboardCamera'), t('onboardCameraHelp'), t('onboardOptional')],
  ] as [IconName, string, string, string][];
  // Index 0 shows a permission already granted, with a check mark; the other two still have an
  // allow button. Indexes 0 and 1 get the `info` pill for what is needed, and index 2 the plain
  // one for what is optional. So the microphone row is needed but not yet allowed, which fits the
  // disabled continue button. Moving the camera up without changing the `i < 2` test would give
  // its optional badge the style of a needed one.
  return (
    <>
      <Library />
      <div className="modal-back">
        <div className="onboarding" role="dialog" aria-label={t('onboardPermissionsTitle')}>
          <div className="step-line">{t('onboardStep', { current: 2, total: 4 })}</div>
          <h1>{t('onboardPermissionsTitle')}</h1>
          <p className="quiet">{t('onboardPermissionsBodyDesktop')}</p>
          <div>
            {rows.map(([icon, title, help, badge], i) => (
              <div key={icon} className="permission-row">
                <Icon name={icon} size={22} />
                <div>
                  <div className="row">
                    <b>{title}</b>
                    <span className={i < 2 ? 'pill info' : 'pill'}>{badge}</span>
                  </div>
                  <p className="quiet">{help}</p>
                </div>
                {i === 0 ? (
                  <span className="granted">
                    <Icon name="check" />
                    {t('onboardAllowed')}
                  </span>
                ) : (
                  <Button variant="ghost">{t('onboardAllow')}</Button>
                )}
              </div>
            ))}
          </div>
          <div className="row">
            <Button variant="ghost">{t('onboardBack')}</Button>
            <Button disabled>{t('onboardContinue')}</Button>
          </div>
        </div>
      </div>
    </>
  );
}

/**
 * The last step of the introduction, which points at the record button. It builds its own empty
 * library with Frame and the toolbar instead of using Library, since that one is filled with
 * samples and cannot pass a ring on to the frame.
 */
function Tour() {
  const { t } = useLocale();
  // `ringed="record"` reaches the header button through Frame and adds the `ringed` class there.
  // The dimming layer and the coach card are siblings after the frame, in that order, so that the
  // card follows the dimming layer in the document. The step line says 4 of 4, while the
  // permission dialog says 2 of 4; the totals are separate literals and need to be kept equal by
  // hand.
  return (
    <>
      <Frame page="captures" ringed="record">
        <div className="page">
          <LibraryToolbar layout="grid" />
          <p className="empty">{t('noRecordingsYet')}</p>
        </div>
      </Frame>
      <div className="tour-dim" />
      <div className="coach" role="dialog" aria-label={t('onboardTourCaptureTitle')}>
        <div className="step-line">{t('onboardStep', { current: 4, total: 4 })}</div>
        <h2>{t('onboardTourCaptureTitle')}</h2>
        <p>{t('onboardTourCaptureBody')}</p>
        <div className="row">
          <Button variant="ghost">{t('onboardBack')}</Button>
          <Button>{t('onboardContinue')}</Button>
        </div>
      </div>
    </>
  );
}

// --- Dialogs --------------------------------------------------------------------------------------------------------

function Setup() {
  // The dialog for choosing what to record, shown over the filled library. Its choices are
  // constants: screens are selected, the camera is off and the system sound is on.
  const { t } = useLocale();
  // Each row gives the icon, the label and the current value. The microphone's value is a device
  // name and so is not translated, while the other two are plain on and off texts from `t`. The
  // icon doubles as the React key further down, so two rows cannot share an icon.
  const selects = [
    ['mic', t('microphone'), 'MacBook Air Microphone'],
    ['cam', t('camera'), t('off')],
    ['speaker', t('systemAudio'), t('on')],
  ] as [IconName, string, string][];
  // The tabs show that an option's label may be a piece of markup, here an icon with a text, and
  // not just a string. For the sources, `i` is used as a truth value: index 0 is falsy, so the
  // first tile gets the `on` class and aria-pressed true, and the second gets neither. The tile
  // pictures are taken from `i + 2`, which gives samples 2 and 3 and so not the ones at the head
  // of the library behind; the `picture` helper wraps the index if there are fewer samples.
  return (
    <>
      <Library />
      <Modal onClose={nothing} className="setup" aria-label={t('whatRecord')}>
        <h2>{t('whatRecord')}</h2>
        <p className="quiet">{t('whatRecordHelp')}</p>
        <ChoiceRow
          value="screen"
          role="tablist"
          optionRole="tab"
          aria-label={t('sourceType')}
          onChange={nothing}
          options={[
            {
              value: 'screen',
              label: (
                <>
                  <Icon name="screen" size={16} />
                  {t('screens')}
                </>
              ),
            },
            {
              value: 'window',
              label: (
                <>
                  <Icon name="window" size={16} />
                  {t('windows')}
                </>
              ),
            },
          ]}
        />
        <div className="source-grid">
          {['Built-in display', 'Studio Display'].map((name, i) => (
            <button key={name} type="button" className={i ? 'source-tile' : 'source-tile on'} aria-pressed={!i}>
              <img src={picture(i + 2)} alt="" />
              <span>{name}</span>
            </button>
          ))}
        </div>
        <div className="setup-selects">
          {selects.map(([icon, label, value]) => (
            <div key={icon} className="setup-select">
              <button type="button" aria-haspopup="listbox" aria-expanded={false}>
                <Icon name={icon} size={20} />
                <small>{label}</small>
                <b>{value}</b>
                <Icon name="chevron" />
              </button>
            </div>
          ))}
        </div>
        <ChoiceRow
          value="off"
          group
          role="group"
          aria-label={t('recordForAi')}
          leading={<span className="subheading">{t('recordForAi')}</span>}
          onChange={nothing}
          options={[
            { value: 'off', label: t('off') },
            { value: 'on', label: t('on') },
          ]}
        />
        <div className="row">
          <Button variant="record">
            <span className="lamp" />
            {t('startRecording')}
          </Button>
          <Button variant="ghost">{t('cancel')}</Button>
        </div>
      </Modal>
    </>
  );
}

/**
 * Shows the share dialog over the editor, together with the short message that a link was copied.
 * That message is raised by a call and not by markup in this component.
 */
function Share() {
  const { t } = useLocale();
  // These are the targets drawn with a service mark; the online link is written separately below
  // because it uses an ordinary icon. Two of the entries are partly or wholly literal text, so
  // switching the language changes just the Slack one.
  const choices = [
    ['teams', 'Share in Teams', 'Send in a Teams chat as you'],
    ['whatsapp', 'Share in WhatsApp', 'Attached as a file at full quality'],
    ['slack', t('shareToSlack'), t('slackDmYou')],
  ] as [Service, string, string][];
  // Showing the message is a side effect, so it runs after rendering and not during it. The
  // dependency on `t` repeats the call when the translate function changes, which brings the
  // message up in the new language, and avoids a call on renders where it stays the same. The
  // arrow returns what showSnack returns, so if that is a function, React runs it as the cleanup
  // before the next call and when the scene is removed.
  useEffect(() => showSnack(t('watchLinkCopied'), 0), [t]);
  return (
    <>
      <Editor />
      <Modal onClose={nothing} aria-label={t('share')}>
        <h2>{t('share')}</h2>
        <p className="quiet">{t('shareHelp')}</p>
        <div className="stack">
          {choices.map(([service, title, line]) => (
            <button key={service} type="button" className="option-card">
              <ServiceMark service={service} size={22} />
              <b>{title}</b>
              <span className="quiet">{line}</span>
            </button>
          ))}
          <button type="button" className="option-card">
            <Icon name="share" size={22} />
            <b>{t('createOnlineLink')}</b>
            <span className="quiet">{t('uploadBucketHelp')}</span>
          </button>
        </div>
        <div className="row">
          <Button variant="ghost">{t('cancel')}</Button>
        </div>
      </Modal>
    </>
  );
}

/**
 * Shows the delete question in its failed state: the error text is passed along with the title and
 * message, as after an attempt that did not succeed. Both handlers are the no-op, so neither
 * button takes the dialog away.
 */
function Confirm() {
  const { t } = useLocale();
  return (
    <>
      <Library />
      <ConfirmDialog
        title={t('deleteRecording')}
        message={t('deleteRecordingBody', { name: 'Release 4.2 demo' })}
        error={t('couldNotRevokeRetry')}
        confirmLabel={t('delete')}
        onConfirm={nothing}
        onCancel={nothing}
      />
    </>
  );
}

/**
 * Shows the question window opened over the agenda, and the download bar for an on-device model at
 * the same time.
 */
function Ask() {
  const { t } = useLocale();
  // The frame inside Agenda already draws a closed launcher; the opened one here is a second
  // element that follows it, with the popover inside. The thread holds one answered question with
  // its source and one still waiting, which is why the send button is disabled. Progress is
  // written in two scales that must agree: the text takes whole percent, 42, and the progress
  // element takes a fraction of its default maximum of 1, so 0.42.
  return (
    <>
      <Agenda />
      <div className="ask-launcher">
        <button type="button" aria-pressed aria-label={t('meetingAskTab')}>
          <BrandMark size="watermark" />
        </button>
        <div className="ask-popover">
          <div className="row">
            <h3>{t('meetingAskLabel')}</h3>
            <span className="spacer" />
            <button type="button" className="icon-btn bare small" aria-label={t('close')}>
              ×
            </button>
          </div>
          <div className="ask-thread">
            <p className="ask-question">What did we promise the printers?</p>
            <p className="ask-answer">Final files by the 20th, and a test print two days earlier.</p>
            <p className="kicker">{t('meetingAskSources')}</p>
            <Button variant="link">Contract with the printers · 2026-03-11</Button>
            <p className="ask-question">Who sends them?</p>
            <p className="status-line">
              <span className="spinner" />
              {t('meetingAsking')}
            </p>
          </div>
          <textarea rows={3} placeholder={t('meetingAskPlaceholder')} aria-label={t('meetingAskLabel')} />
          <Button disabled>{t('meetingAskButton')}</Button>
        </div>
      </div>
      <div className="download-bar">
        <span>{t('onDeviceDownloading', { name: t('fastAi'), percent: 42 })}</span>
        <progress value={0.42} aria-label={t('fastAi')} />
      </div>
    </>
  );
}

// --- Over the user's screen -----------------------------------------------------------------------------------------

function Console({ width, height = 72, children }: { width: number; height?: number; children: ReactNode }) {
  // The outer box fixes the size and the inner one carries the look, so the console is drawn as if
  // in a small window of those dimensions. React turns the plain numbers into pixels. A height of
  // 72 serves a single line of controls; the console that also has a dock below its line passes
  // 124.
  return (
    <div style={{ width, height }}>
      <div className="console">{children}</div>
    </div>
  );
}

/**
 * Collects the small pieces that float over the user's screen while recording: countdown, error
 * card, three consoles and the drawing dock. They are shown side by side without Frame, as they do
 * not belong to the main window.
 */
function Recorder() {
  const { t } = useLocale();
  // Builds the button row of a console from icon names. 'stop' gets the primary look wherever it
  // stands in the list, and the others are bare. The name is also the key and the label, so a name
  // may appear once per row and the labels are not translated. For ['stop', 'hide'] this gives one
  // primary and one bare button. It returns markup and uses no hooks, so it can be called as an
  // ordinary function.
  const actions = (names: IconName[]) => (
    <div className="row">
      {names.map((name) => (
        <IconButton key={name} variant={name === 'stop' ? 'primary' : 'bare'} name={name} iconSize={24} label={name} />
      ))}
    </div>
  );
  // Both gradient stops sit at 50%, which makes a hard edge between white and dark grey instead of
  // a blend, so the pieces can be judged on a light and on a dark background. The consoles differ
  // by state: the first is recording, with a lit lamp and an expand button; the second is paused,
  // with an unlit lamp, the word for it and a play button; the third is a meeting, with the mark
  // in front. In the dock index 1, the highlighter, is picked, where the editor has the pen.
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
          {actions(['stop', 'hide', 'draw', 'expand'])}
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

// --- All controls ---------------------------------------------------------------------------------------------------

function Controls() {
  // Lays out the single controls in their variants: type styles, buttons, fields, badges,
  // progress, banners, icons and marks. Look here first after changing a shared style, since
  // normal, disabled, busy and invalid states stand next to each other.
  const { t } = useLocale();
  // The one piece of React state among these scenes. It makes the tab row below really switch,
  // since setTab is passed as its change handler. The type is inferred as string, so any option
  // value can be stored.
  const [tab, setTab] = useState('notes');
  // This list is kept by hand, so a newly added service mark does not appear until its name is
  // entered here. The names are inferred as plain strings and cast to Service where they are
  // drawn, which means a misspelt one is not caught by the compiler.
  const marks = ['slack', 'teams', 'whatsapp', 'google', 'microsoft', 'chatgpt', 'claude', 'grok', 'gemini', 'cursor'];
  // The sample sentence mixes Polish, Czech, Turkish, Russian, Arabic and Chinese to show whether
  // the fonts cover their letters; the `lang` attributes let the browser choose fitting glyphs for
  // the last two. The progress element without a value shows the indeterminate state, beside one
  // fixed at 0.62. The icon table is read from the keys of ICON_PATHS, so a new icon turns up
  // without an edit. Object.keys returns plain strings, hence the cast to IconName.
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
        <p className="quiet">A quiet line says what is second.</p>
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
          <p>The on-device model could not write this summary.</p>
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

/**
 * The key is the name by which a scene is looked up. The record is typed with string keys, so the
 * compiler does not check a name against this list, and a lookup with an unknown one gives
 * undefined; whoever reads it needs a fallback. Components listed here are rendered without props,
 * which is why helpers with required props, such as Frame and Console, stay out. Object.keys
 * returns these names in the order written, so the order here is also the order of a list built
 * from them.
 */
export const SCENES: Record<string, ComponentType> = {
  controls: Controls,
  library: Library,
  list: List,
  editor: Editor,
  agenda: Agenda,
  meeting: Meeting,
  settings: Settings,
  'sign-in': SignIn,
  onboarding: Onboarding,
  tour: Tour,
  setup: Setup,
  share: Share,
  confirm: Confirm,
  ask: Ask,
  recorder: Recorder,
};
