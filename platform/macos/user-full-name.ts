import { runProgram } from '../../core/run-program';

const COMMAND_LIMIT_MS = 1000;

let asked: Promise<string> | undefined;

/** The full name in the user's macOS account. Empty on other systems, where that name isn't reliable. */
export function userFullName(platform: string = process.platform): Promise<string> {
  asked ??=
    platform === 'darwin'
      ? runProgram('/usr/bin/id', ['-F'], { limitMs: COMMAND_LIMIT_MS, expected: 'any' }).then(({ status, stdout }) =>
          status === 0 ? stdout.trim() : '',
        )
      : Promise.resolve('');
  return asked;
}
