import type { ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { rememberShownAround } from '../first-steps';
import { LocaleProvider } from '../locale';
import '../styles/index.css';
import { applyDarkMode } from '../theme';
import { standInBridge } from './stand-in-bridge';

type Preview = {
  query: URLSearchParams;
  /** Gives the stand-in for the main process more to answer. */
  prepare?: (standIn: ReturnType<typeof standInBridge>) => void;
  content: ReactNode;
};

/**
 * Shows interface without the program behind it, for people and tests: on the development server, with
 * `?theme=dark&lang=ar&first-steps` as wanted. Its main process is `standIn` at the console: set
 * `standIn.answers.accountStatus`, call `standIn.push('onRecordingLive', true, { meeting: true })`, read
 * `standIn.requests`.
 */
export function openPreview({ query, prepare, content }: Preview) {
  const standIn = standInBridge();
  prepare?.(standIn);
  // A test that opens the page may have prepared answers.
  Object.assign(standIn.answers, (window as { answers?: object }).answers);
  Object.assign(window, { standIn, murri: standIn.murri });

  if (!query.has('first-steps')) rememberShownAround(['amira']);
  localStorage.setItem('tavlo.locale', query.get('lang') ?? 'en');
  applyDarkMode(query.get('theme') === 'dark');
  createRoot(document.getElementById('root') as HTMLElement).render(<LocaleProvider>{content}</LocaleProvider>);
}
