import { randomBytes } from 'node:crypto';
import { runProgram } from '../../core/run-program';
import { userError } from '../../core/user-error';

const PROBE_LIMIT_MS = 4_000;
const COMPOSE_LIMIT_MS = 120_000;

/** Whether Docker is running on this computer. Asks each time, because the user may have just started it. */
export async function dockerAvailable(docker = 'docker'): Promise<boolean> {
  return (await runProgram(docker, ['info'], { limitMs: PROBE_LIMIT_MS, expected: 'any' })).status === 0;
}

/**
 * Returns the password with which the database was created, which its container remembers. Makes one for a new
 * container.
 */
async function databasePassword(docker: string): Promise<string> {
  const known = await runProgram(docker, ['inspect', '--format', '{{json .Config.Env}}', 'tavlo-database-1'], {
    limitMs: PROBE_LIMIT_MS,
    expected: 'any',
  });
  return /"POSTGRES_PASSWORD=([^"]+)"/.exec(known.stdout)?.[1] ?? randomBytes(18).toString('base64url');
}

/**
 * Starts the containers of the compose file in the background and returns the password of their database. If that
 * fails, the log has Docker's own message.
 */
export async function startContainers(composeFile: string, profile: string | null, docker = 'docker'): Promise<string> {
  const chosen = profile ? ['--profile', profile] : [];
  const password = await databasePassword(docker);
  const run = await runProgram(docker, ['compose', '-f', composeFile, ...chosen, 'up', '-d'], {
    limitMs: COMPOSE_LIMIT_MS,
    environment: { ...process.env, TAVLO_DATABASE_PASSWORD: password },
  });
  if (run.status === 0) return password;
  throw userError(
    'DOCKER_FAILED',
    'Docker could not start the database. Check that Docker is running and has its Compose plugin.',
    run.startError,
  );
}
