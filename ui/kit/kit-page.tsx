import type { ComponentType } from 'react';
import { createRoot } from 'react-dom/client';
import { LocaleProvider, useLocale } from '../locale';
import '../styles/index.css';
import { applyDarkMode } from '../theme';
import { Controls, Recorder } from './kit-controls';
import { LAYOUTS } from './kit-layouts';

/**
 * Every control and screen layout on sample content, for people who build or judge the looks. It is no part of the
 * program: open `kit/kit-page.html` of the development server with `?scene=library&theme=dark&lang=ar`.
 */
const SCENES: Record<string, ComponentType> = { controls: Controls, recorder: Recorder, ...LAYOUTS };

const query = new URLSearchParams(window.location.search);
const scene = query.get('scene') ?? '';

function Overview() {
  const { locale } = useLocale();
  const theme = query.get('theme') ?? 'light';
  return (
    <nav className="signin">
      <div className="card">
        {Object.keys(SCENES).map((name) => (
          <a key={name} href={`?scene=${name}&theme=${theme}&lang=${locale}`}>
            {name}
          </a>
        ))}
      </div>
    </nav>
  );
}

localStorage.setItem('tavlo.locale', query.get('lang') ?? 'en');
applyDarkMode(query.get('theme') === 'dark');
const Scene = SCENES[scene] ?? Overview;
createRoot(document.getElementById('root') as HTMLElement).render(
  <LocaleProvider>
    <Scene />
  </LocaleProvider>,
);
