import { createRoot } from 'react-dom/client';
import { LocaleProvider } from './locale';
import './styles/index.css';
import { applySavedTheme, makeWindowTransparent } from './theme';
import { ViewRouter, viewOf } from './view';

async function start() {
  const view = viewOf(window.location.search);
  if (view.transparent) makeWindowTransparent();
  // Both take a moment. A screen that cannot be loaded fails again when it is drawn.
  view.load().catch(() => {});
  await applySavedTheme();
  document.documentElement.classList.remove('starting');
  const root = document.getElementById('root');
  if (!root) throw new Error('The page has no root element.');
  createRoot(root).render(
    <LocaleProvider>
      <ViewRouter />
    </LocaleProvider>,
  );
}

void start();
