import type { Capture } from './capture';
import { countDown } from './countdown';

type Startable = Pick<Capture, 'prepare' | 'start' | 'stop' | 'release'>;

type Start<Made> = {
  create: () => Made;
  /** The desktop asks the user what to share before anything counts down. */
  asksFirst: boolean;
  /** The user has answered. */
  answered: () => void;
  from?: number;
  count: (count: number) => void;
  /** The countdown is over. */
  starting?: () => void;
  failed: (error: unknown) => void;
  /** The user shares nothing. */
  refused: () => Promise<unknown>;
};

/** The starts of a recorder, one after the other: whatever ends one, it goes no further. */
export function createStartAttempts<Made extends Startable>() {
  let capture: Made | null = null;
  let attempt = 0;

  /** Nothing that still arrives is kept. */
  function end() {
    attempt += 1;
    capture?.stop();
  }

  /** The same, and every device is free again. */
  function letGo() {
    end();
    capture?.release();
  }

  return {
    /** The latest one, also after its end. */
    capture: () => capture,
    end,
    letGo,

    /** Everything that the capture needs opens while the numbers go by. */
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
