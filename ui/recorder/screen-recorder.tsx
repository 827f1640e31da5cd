import { useEffect, useRef } from 'react';
import { bridge } from '../bridge';
import { useLocale } from '../locale';
import { createScreenRecorderControl, type ScreenRecorderControl } from './screen-recorder-control';

/** One for the life of the window: a view that is drawn anew must not start a second capture. */
let control: ScreenRecorderControl | undefined;

/** Records the screen out of sight. What the user sees of it is the overlay's. */
export function ScreenRecorder() {
  const { t } = useLocale();
  const translate = useRef(t);
  translate.current = t;
  useEffect(() => {
    if (control) return;
    control = createScreenRecorderControl({
      murri: bridge(),
      transcribingText: (percent) => translate.current('transcribingPercent', { percent }),
    });
    control.begin();
  }, []);
  return <div className="toolbar-host" aria-hidden="true" />;
}
