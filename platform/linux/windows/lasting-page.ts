import { ORIGIN } from '../../pages/origin';
import type { DevToolsEvent } from '../browser/devtools-pipe';
import type { BrowserPage } from '../browser/page-browser';

/** A page that has drawn nothing this long after loading has nothing to draw. */
const DRAWS_WITHIN_MS = 300;
/** A page that keeps crashing is not loaded again for ever. */
const MOST_CRASHES = 3;
const CRASHES_COUNT_FOR_MS = 60_000;
const NEWS_TAKES_MS = 100;

type LastingPageOptions = {
  path: string;
  take(): Promise<BrowserPage>;
  /** Runs in every document of the window before its own code. */
  script(): Promise<string>;
  /** Whether the page is loaded again after a crash. */
  comesBack: boolean;
  /** Called with a page whose browser window is to be shown. */
  onTaken(page: BrowserPage): void;
  onDrawn(): void;
  onCrash(): void;
  /** Called when the window has no page, and won't get one any more. */
  onEnd(): void;
  onOutsideAddress(address: string): void;
  onEvent(event: DevToolsEvent): void;
  log(text: string, error: unknown): void;
};

/** What a window shows: takes a page from the browser, prepares it, and replaces it when it crashes. */
export function createLastingPage(options: LastingPageOptions) {
  let page: BrowserPage | null = null;
  let closed = false;
  let drawn = false;
  let crashes: number[] = [];
  let settleLoading = (_loaded: boolean) => {};
  let loading: Promise<boolean> = Promise.resolve(false);
  let socketOpened = () => {};

  async function load() {
    if (closed) return;
    const socketOpen = new Promise<void>((resolve) => {
      socketOpened = resolve;
    });
    loading = new Promise((resolve) => {
      settleLoading = (loaded) => {
        // Messages that are sent right after loading need the page's socket.
        if (loaded) void socketOpen.then(() => resolve(true));
        else resolve(false);
      };
    });
    let taken: BrowserPage;
    try {
      taken = await options.take();
    } catch (error) {
      settleLoading(false);
      if (closed) return;
      options.log('tavlo: window', error);
      options.onEnd();
      return;
    }
    if (closed) return taken.close();
    page = taken;
    taken.listen(heard, crashed);
    options.onTaken(taken);
    try {
      const source = await options.script();
      await Promise.all([
        taken.send('Page.enable'),
        taken.send('Page.setLifecycleEventsEnabled', { enabled: true }),
        taken.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      ]);
      taken.go(options.path);
      // The last safeguard: whatever else fails to keep a page in its place, our windows load no other document.
      await taken.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
    } catch (error) {
      // If the page is another one by now, the crash that caused this error has been handled already.
      if (closed || page !== taken) return;
      options.log('tavlo: window page', error);
      crashed();
    }
  }

  function heard(event: DevToolsEvent) {
    const { method } = event;
    if (method === 'Page.lifecycleEvent') {
      const { name } = event.params as { name: string };
      if (name === 'firstContentfulPaint') tellDrawn();
      if (name === 'load') {
        settleLoading(true);
        setTimeout(tellDrawn, DRAWS_WITHIN_MS);
      }
    } else if (method === 'Fetch.requestPaused') {
      const { requestId, request } = event.params as { requestId: string; request: { url: string } };
      if (request.url.startsWith(`${ORIGIN}/`)) return quietly('Fetch.continueRequest', { requestId });
      quietly('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      options.onOutsideAddress(request.url);
    } else if (method === 'Page.javascriptDialogOpening') {
      // The interface has its own dialogs. The only ones left ask whether the page may be closed.
      quietly('Page.handleJavaScriptDialog', { accept: true });
    } else if (method === 'Inspector.targetCrashed') crashed();
    else options.onEvent(event);
  }

  function tellDrawn() {
    if (drawn || closed) return;
    drawn = true;
    options.onDrawn();
  }

  function crashed() {
    if (closed || !page) return;
    page.close();
    page = null;
    settleLoading(false);
    options.onCrash();
    if (closed) return;
    crashes = [...crashes, Date.now()].filter((at) => Date.now() - at < CRASHES_COUNT_FOR_MS);
    // Pages that were kept ready may have crashed as well, and we only hear about that a moment later.
    if (options.comesBack && crashes.length <= MOST_CRASHES) setTimeout(load, NEWS_TAKES_MS);
    else options.onEnd();
  }

  async function send<Reply>(method: string, values?: object): Promise<Reply> {
    if (!page) throw new Error('The window has no page.');
    return page.send<Reply>(method, values);
  }
  const quietly = (method: string, values?: object) => void send(method, values).catch(() => {});

  async function photograph(): Promise<Buffer> {
    const { data } = await send<{ data: string }>('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(data, 'base64');
  }

  async function evaluate<Value>(expression: string): Promise<Value> {
    // Before that there is only an empty document.
    await loading;
    const { result, exceptionDetails: failure } = await send<{
      result: { value: Value };
      exceptionDetails?: { text: string; exception?: { description?: string } };
    }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });
    if (failure) throw new Error(failure.exception?.description ?? failure.text);
    return result.value;
  }

  void load();
  return {
    current: () => page,
    photograph,
    evaluate,
    send,
    quietly,
    loaded: () => loading,
    socketOpened: () => socketOpened(),
    close() {
      closed = true;
      settleLoading(false);
      page?.close();
      page = null;
    },
  };
}
