import { createContext, type ReactNode, useContext, useLayoutEffect, useMemo, useState } from 'react';
import {
  applyDocumentLocale,
  checkLocales,
  type Direction,
  detectLocale,
  directionOf,
  LOCALES,
  type LocaleCode,
  normalizeLocale,
  storeLocale,
} from './languages';
import { hasTexts, loadTexts, type TextKey, type TextParameters, translate } from './strings';
import { useAnswer } from './use-answer';

export { detectLocale, type LocaleCode, normalizeLocale } from './languages';
export type { TextKey } from './strings';

/** Returns a text in the window's language. */
export type Translate = (key: TextKey, parameters?: TextParameters) => string;

/** Everything that is needed for a text with a date or a number. */
export type Language = { t: Translate; locale: LocaleCode };

type LocaleContextValue = Language & {
  dir: Direction;
  /** Accepts any language tag. One that isn't supported changes nothing. */
  setLocale: (tag: string) => void;
};

const LocaleContext = createContext<LocaleContextValue | null>(null);

/** Provides the window's language to everything inside it. */
export function LocaleProvider({ children }: { children: ReactNode }) {
  const [chosen, setChosen] = useState(() => {
    checkLocales(LOCALES);
    const code = detectLocale();
    applyDocumentLocale(code);
    return code;
  });
  // The window only switches to the chosen language when its texts are loaded, so that it never shows a mixture.
  const load = () => loadTexts(chosen).then(() => chosen);
  const [locale] = useAnswer(hasTexts(chosen) ? chosen : null, load, [chosen]);

  useLayoutEffect(() => {
    if (!locale) return;
    applyDocumentLocale(locale);
    storeLocale(locale);
  }, [locale]);

  const value = useMemo<LocaleContextValue | null>(
    () =>
      locale && {
        locale,
        dir: directionOf(locale),
        setLocale: (tag) => setChosen((before) => normalizeLocale(tag) ?? before),
        t: (key, parameters) => translate(locale, key, parameters),
      },
    [locale],
  );

  return value && <LocaleContext value={value}>{children}</LocaleContext>;
}

export function useLocale() {
  const value = useContext(LocaleContext);
  if (!value) throw new Error('useLocale requires LocaleProvider');
  return value;
}

export function LanguageSelect() {
  const { locale, setLocale, t } = useLocale();
  return (
    <select
      className="lang-select"
      aria-label={t('language')}
      value={locale}
      onChange={(event) => setLocale(event.target.value)}
    >
      {LOCALES.map(({ code, nativeName }) => (
        <option key={code} value={code}>
          {nativeName}
        </option>
      ))}
    </select>
  );
}
