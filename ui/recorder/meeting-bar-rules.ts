import type { ToolbarSize } from '../../capture/recorder/meeting-toolbar';
import type { MeetingRecorderState } from './meeting-recorder-control';
import { shownNotice } from './overlay-rules';

/** Which notice the meeting bar shows, and how large its window has to be. */

const COLLAPSED_WIDTH = 448;
const EXPANDED_WIDTH = 640;
const HEIGHT = 72;
const HEIGHT_WITH_NOTICE = 148;

type Said = Pick<MeetingRecorderState, 'notice' | 'screenshotNotice' | 'screenshotError'>;

export const barNotice = ({ notice, screenshotNotice }: Said) => screenshotNotice || shownNotice({ notice });

export function barSize(state: Said & Pick<MeetingRecorderState, 'phase' | 'message' | 'collapsed'>): ToolbarSize {
  // The countdown covers the display. It takes clicks only when it shows an error with buttons.
  if (state.phase === 'countdown') return { fill: true, interactive: state.message !== '' };
  return {
    width: state.collapsed ? COLLAPSED_WIDTH : EXPANDED_WIDTH,
    height: barNotice(state) || state.screenshotError ? HEIGHT_WITH_NOTICE : HEIGHT,
  };
}
