import { useEffect } from 'react';
import { bridge } from '../bridge';
import { createScreenRecorderControl, type ScreenRecorderControl } from './screen-recorder-control';

/** Created once per window: rendering the component again must not start a second capture. */
let control: ScreenRecorderControl | undefined;

/** Records the screen in a hidden window. What the user sees is the overlay. */
export function ScreenRecorder() {
  useEffect(() => {
    if (control) return;
    control = createScreenRecorderControl({ murri: bridge() });
    control.begin();
  }, []);
  return <div className="toolbar-host" aria-hidden="true" />;
}
