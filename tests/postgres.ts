import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { chownSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Client } from 'pg';

const INSTALLED = '/usr/lib/postgresql';

/** Starts a separate PostgreSQL server for the test. Its data and its socket are in a temporary folder. */
export async function startPostgres() {
  const [version] = readdirSync(INSTALLED).sort((a, b) => Number(b) - Number(a));
  const programs = join(INSTALLED, String(version), 'bin');
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-postgres-'));
  const data = join(folder, 'data');
  // PostgreSQL refuses to run as root.
  const user = process.getuid?.() === 0 ? accountOf('postgres') : undefined;
  if (user) chownSync(folder, user.uid, user.gid);

  const initialise = ['--pgdata', data, '--username=tavlo', '--auth=trust', '--encoding=UTF8', '--locale=C.UTF-8'];
  execFileSync(join(programs, 'initdb'), [...initialise, '--no-sync'], { ...user, cwd: folder, stdio: 'pipe' });

  let server: ChildProcess;
  const address = (database: string) => `postgres://tavlo@${encodeURIComponent(folder)}/${database}`;

  async function run(sql: string, database = 'postgres') {
    const client = new Client(address(database));
    client.on('error', () => {});
    try {
      await client.connect();
      return (await client.query(sql)).rows;
    } finally {
      await client.end().catch(() => {});
    }
  }

  const postgres = {
    address,
    run,
    async start() {
      const options = ['-D', data, '-k', folder, '-c', 'listen_addresses=', '-c', 'fsync=off'];
      server = spawn(join(programs, 'postgres'), options, { ...user, cwd: folder, stdio: 'ignore' });
      for (let tries = 0; ; tries += 1) {
        try {
          await run('SELECT 1');
          return;
        } catch (error) {
          if (tries === 200) throw error;
          await wait(50);
        }
      }
    },
    /** Ends the server at once. `start` brings it back with its data. */
    async kill() {
      if (server.exitCode !== null || server.signalCode !== null) return;
      const gone = new Promise((resolve) => server.once('exit', resolve));
      server.kill('SIGQUIT');
      await gone;
    },
    /** Suspends the server, or resumes it. While suspended, it accepts connections but never answers. */
    halt(on: boolean) {
      const children = execFileSync('pgrep', ['-P', String(server.pid)], { encoding: 'utf8' });
      const pids = [Number(server.pid), ...children.trim().split('\n').map(Number)];
      for (const pid of pids) process.kill(pid, on ? 'SIGSTOP' : 'SIGCONT');
    },
    async newDatabase(name: string) {
      await run(`CREATE DATABASE ${name}`);
      return address(name);
    },
    async remove() {
      await postgres.kill();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  await postgres.start();
  return postgres;
}

function accountOf(name: string) {
  const id = (flag: string) => Number(execFileSync('id', [flag, name], { encoding: 'utf8' }));
  return { uid: id('-u'), gid: id('-g') };
}
