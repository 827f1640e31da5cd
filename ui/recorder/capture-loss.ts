/** Decides what happens to a capture when one of its tracks ends. */

export type LossCause = 'video' | 'audio';
type LossDecision = 'ignore' | 'continue' | 'save' | 'recapture';

type LossFacts = {
  stopping: boolean;
  /** The display is being captured again at the moment. */
  swapping: boolean;
  cause: LossCause;
  videoLive: boolean;
  audioLive: boolean;
  wantSystem: boolean;
  /** The display was lost before in this capture, and came back. */
  restored: boolean;
  recaptureFirst: boolean;
};

const isSoundLost = ({ cause, wantSystem, audioLive }: Pick<LossFacts, 'cause' | 'wantSystem' | 'audioLive'>) =>
  cause === 'audio' || (wantSystem && !audioLive);

export function decideCaptureLoss(facts: LossFacts): LossDecision {
  const { stopping, swapping, cause, videoLive, restored, recaptureFirst } = facts;
  if (stopping || swapping) return 'ignore';
  if (isSoundLost(facts)) {
    if (videoLive) return 'continue';
    return restored ? 'save' : 'recapture';
  }
  return cause === 'video' && recaptureFirst && !restored ? 'recapture' : 'save';
}

type CaptureLossHooks = {
  wantSystem: boolean;
  videoLive: () => boolean;
  audioLive: () => boolean;
  isStopping: () => boolean;
  recaptureFirst?: boolean;
  onDropAudio: () => void;
  /** Resolves to whether the display came back. */
  recapture: () => Promise<boolean>;
  save: () => void;
};

/**
 * Continues a capture without system sound if only that is lost. A lost display is captured again if the system sound
 * is lost too, or with `recaptureFirst`, but only once. Otherwise, or if that fails, the recording is saved.
 */
export function createCaptureLossPolicy(hooks: CaptureLossHooks) {
  const { wantSystem, recaptureFirst = false } = hooks;
  let swapping = false;
  let restored = false;

  async function recapture() {
    // Lets the other listeners of the ended track run first.
    await Promise.resolve();
    const isBack = await hooks.recapture().catch(() => false);
    swapping = false;
    if (isBack) restored = true;
    else if (!hooks.isStopping()) hooks.save();
  }

  return {
    loss(cause: LossCause) {
      const audioLive = hooks.audioLive();
      const decision = decideCaptureLoss({
        stopping: hooks.isStopping(),
        swapping,
        cause,
        videoLive: hooks.videoLive(),
        audioLive,
        wantSystem,
        restored,
        recaptureFirst,
      });
      if (decision === 'save') hooks.save();
      if (decision === 'continue') hooks.onDropAudio();
      if (decision !== 'recapture') return;
      if (isSoundLost({ cause, wantSystem, audioLive })) hooks.onDropAudio();
      swapping = true;
      void recapture();
    },
  };
}
