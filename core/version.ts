import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { moduleFolder } from './folders';

/** The version of the running build. */
export function appVersion(): string {
  return JSON.parse(readFileSync(join(moduleFolder, 'package.json'), 'utf8')).version;
}
