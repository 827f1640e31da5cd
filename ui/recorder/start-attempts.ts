import type { Capture } from './capture';
import { countDown } from './countdown';

type Startable = Pick<Capture, 'prepare' | 'start' | 'stop' | 'release'>;

type Start<Made> = {
  create: () => Made;
  /** Whether the desktop asks the user what to share before the countdown. */
  asksFirst: boolean;
  /** Called when the user has answered. */
  answered: () => void;
  from?: number;
  count: (count: number) => void;
  /** Called when the countdown is over. */
  starting?: () => void;
  failed: (error: unknown) => void;
  /** Called when the user declines to share anything. */
  refused: () => Promise<unknown>;
};

/** Runs the starts of a recorder, one after the other. A start that was ended doesn't continue. */
export function createStartAttempts<Made extends Startable>() {
  let capture: Made | null = null;
  let attempt = 0;

  /** Ends the current start and stops its capture. */
  function end() {
    attempt += 1;
    capture?.stop();
  }

  /** Like `end`, but also releases every device. */
  function letGo() {
    end();
    capture?.release();
  }

  return {
    /** The latest capture, even after its end. */
    capture: () => capture,
    end,
    letGo,

    /** Starts a capture. Everything that it needs is opened during the countdown. */
    async start({ create, asksFirst, answered, from, count, starting, failed, refused }: Start<Made>) {
      letGo();
      const mine = attempt;
      const isOver = () => mine !== attempt;
      const fail = (error: unknown) => {
        if (isOver()) return;
        end();
        failed(error);
      };
      try {
        const next = create();
        capture = next;
        if (asksFirst) {
          await next.prepare();
          if (isOver()) return;
          answered();
        }
        const prepared = next.prepare().catch(fail);
        await countDown({ from, prepared, isOver, show: count });
        if (isOver()) return;
        starting?.();
        await next.start();
      } catch (error) {
        if ((error as Error).name === 'AbortError' && !isOver()) await refused();
        else fail(error);
      }
    },
  };
}
