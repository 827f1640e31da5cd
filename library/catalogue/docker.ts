import { runProgram } from '../../core/run-program';
import { userError } from '../../core/user-error';

const PROBE_LIMIT_MS = 4_000;
const COMPOSE_LIMIT_MS = 120_000;

/** Whether Docker answers on this computer. Asks anew each time: the user may have started it just now. */
export async function dockerAvailable(docker = 'docker'): Promise<boolean> {
  return (await runProgram(docker, ['info'], { limitMs: PROBE_LIMIT_MS, expected: 'any' })).status === 0;
}

/** Starts the containers of a compose file in the background. What Docker says when that fails is in the log. */
export async function startContainers(composeFile: string, profile: string | null, docker = 'docker'): Promise<void> {
  const chosen = profile ? ['--profile', profile] : [];
  const run = await runProgram(docker, ['compose', '-f', composeFile, ...chosen, 'up', '-d'], {
    limitMs: COMPOSE_LIMIT_MS,
  });
  if (run.status === 0) return;
  throw userError(
    'DOCKER_FAILED',
    'Docker could not start the database. Check that Docker is running and has its Compose plugin.',
    run.startError,
  );
}
