import { resolveRecordingQuality, type Settings } from '../../core/settings-values';
import { userError } from '../../core/user-error';
import type { CaptureSource, PlatformName } from '../../platform';
import type { CaptureGrant } from '../sources/capture-grant';
import { screenPermissionBlock } from '../sources/capture-sources';
import type { CapturePreflight, WantedInputs } from '../sources/preflight';
import type { RecorderConfig, RecorderOptions } from './recorder-messages';
import type { createRecorderGate } from './recorder-open';
import type { RecorderState } from './recorder-state';
import type { RecorderWindows } from './recorder-windows';

export type MotionSettings = Pick<Settings, 'mouseZoom' | 'mouseZoomSpeed' | 'clickBounce' | 'clickCircleColor'>;

/** One opening at a time, from `begin` to `end`; whoever begins one always ends it. */
type RecorderGate = {
  begin: () => ReturnType<ReturnType<typeof createRecorderGate>['begin']>;
  end: () => void;
};

export type OpenRecorderParts = {
  platform: PlatformName;
  state: RecorderState;
  settings: () => Partial<MotionSettings & Pick<Settings, 'quality'>>;
  recorderGate: RecorderGate;
  grant: CaptureGrant;
  windows: RecorderWindows;
  requireUnlocked: () => void;
  /** Whether a Capture-for-AI take needs its speech tools on the disk before it begins. */
  litePipelineEnabled: () => boolean;
  awaitCaptureReady: () => Promise<{ ok: boolean; error?: string }>;
  preflight: (inputs: WantedInputs) => Promise<CapturePreflight>;
  /** Opens a Capture-for-AI session and answers its id. */
  openAiSession: (quality: RecorderConfig['quality']) => Promise<string>;
  setRecordingLive: (on: boolean, about?: { video?: boolean; meeting?: boolean }) => void;
  closeRecorderWindows: () => void;
  updateTrayMenu: () => void;
  startPointerWatch: () => void;
};

export function motionOf({ mouseZoom, mouseZoomSpeed, clickBounce, clickCircleColor }: Partial<MotionSettings>) {
  return {
    mouseZoom: mouseZoom !== false,
    mouseZoomSpeed: mouseZoomSpeed === 'slow' || mouseZoomSpeed === 'fast' ? mouseZoomSpeed : 'normal',
    clickBounce: clickBounce !== false,
    clickCircleColor: clickCircleColor || '#9DF41C',
  } satisfies MotionSettings;
}

/** Brings up everything that a capture needs, or leaves nothing behind and says why. */
export function createOpenRecorder(parts: OpenRecorderParts) {
  const { platform, state, recorderGate, grant, windows } = parts;

  async function checkReadiness({ ai }: RecorderOptions) {
    if (!ai || !parts.litePipelineEnabled()) return;
    const { ok, error } = await parts.awaitCaptureReady();
    if (!ok) throw userError('CAPTURE_NOT_READY', error || 'Could not prepare Tavlo AI.');
  }

  async function grantSource({ sourceId, sourceName = '', displayId }: RecorderOptions, blocked: boolean) {
    const match = blocked ? null : await grant.refreshCaptureGrant(sourceId, sourceName);
    if (!match && !blocked) throw grant.unavailable(sourceName, sourceId);
    state.selectedDisplayId = displayId || match?.displayId || '';
    return match;
  }

  async function openWindows(
    options: RecorderOptions,
    match: CaptureSource | null,
    preflight: CapturePreflight | null,
  ) {
    const { meeting = false, ai = false } = options;
    const settings = parts.settings();
    const quality = resolveRecordingQuality(settings.quality);
    const motion = motionOf(settings);
    const displayId = state.selectedDisplayId;
    if (state.mainWindow?.isVisible()) state.mainWindow.minimize();
    if (!meeting) windows.createOverlay(displayId);
    const aiSessionId = ai ? await parts.openAiSession(quality) : undefined;

    windows.createToolbar({
      ...options,
      sourceId: match?.id ?? options.sourceId,
      sourceName: options.sourceName || match?.title || '',
      displayId,
      ai,
      ...(aiSessionId && { aiSessionId }),
      ...(preflight?.action === 'block' && { preflight }),
      ...motion,
      quality,
    });
    if (!(await windows.waitForToolbar())) {
      throw userError('RECORDER_NOT_LOADED', 'The recorder window did not open. Quit Tavlo and try again.');
    }
    parts.setRecordingLive(true, { video: !meeting || Boolean(options.meetingVideo), meeting });
    // A cancel that was pressed meanwhile has just closed everything again.
    if (!state.recordingLive) return;
    if (meeting) windows.startPinning();
    else if (motion.mouseZoom || motion.clickBounce) parts.startPointerWatch();
  }

  return async function openRecorder(options: RecorderOptions): Promise<true> {
    parts.requireUnlocked();
    const begun = recorderGate.begin();
    if (!begun.ok) throw begun.error;
    parts.updateTrayMenu();
    try {
      await checkReadiness(options);
      const preflight = options.meeting
        ? null
        : await parts.preflight({ mic: options.mic === true, webcam: options.webcam === true });
      const refusal = preflight?.action === 'block' ? '' : screenPermissionBlock(grant.screenAccess(), platform);
      if (refusal) throw userError('SCREEN_PERMISSION', refusal);
      const match = await grantSource(options, Boolean(preflight?.missing.includes('screen')));
      state.systemAudio = Boolean(options.systemAudio);
      try {
        await openWindows(options, match, preflight);
      } catch (error) {
        parts.closeRecorderWindows();
        throw error;
      }
      return true;
    } finally {
      recorderGate.end();
    }
  };
}
