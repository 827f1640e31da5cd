import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { moduleFolder } from '../core/folders';

/**
 * Environment variables can also come from `.env` files and from a file baked into the build. Every source fills only
 * what is still unset or empty, so the first one wins: the process itself, the `.env` of the checkout, the baked file,
 * the `.env` beside the build.
 */
const bakedConfigFile = join(moduleFolder, 'public-config.json');

/** The build lies in `build/main` of the checkout. */
export const checkoutEnvFile = join(moduleFolder, '..', '..', '.env');
const packageEnvFile = join(moduleFolder, '..', '.env');

const bakedVariables = [
  { field: 'supabaseUrl', variable: 'SUPABASE_URL' },
  { field: 'supabaseAnonKey', variable: 'SUPABASE_ANON_KEY' },
  { field: 'supabaseFunctionsUrl', variable: 'SUPABASE_FUNCTIONS_URL' },
  { field: 'siteUrl', variable: 'SITE_URL' },
  // A run from the checkout talks to the services on this machine.
  { field: 'adminUrl', variable: 'ADMIN_URL', packagedOnly: true },
  { field: 'adminApiUrl', variable: 'ADMIN_API_URL', packagedOnly: true },
  { field: 'tavloAiUrl', variable: 'TAVLO_AI_URL', packagedOnly: true },
  { field: 'velmoApiUrl', variable: 'VELMO_API_URL' },
  { field: 'velmoAppApiKey', variable: 'VELMO_APP_API_KEY' },
];

/** Fills variables from a `.env` file, without the quotes around a value. A missing file is ignored. */
export function loadEnvFile(path: string, env: NodeJS.ProcessEnv = process.env): void {
  fill(path, env, withoutQuotes);
}

function withoutQuotes(value: string): string {
  // A value that is only one quotation mark counts as empty.
  if (value === '"' || value === "'") return '';
  const [, , quoted = value] = /^(["'])(.*)\1$/.exec(value) ?? [];
  return quoted;
}

/** The same with values exactly as written, quotes included. */
export function loadPlainEnvFile(path: string, env: NodeJS.ProcessEnv = process.env): void {
  fill(path, env, (value) => value);
}

/** Reads both `.env` files. Also called while the program runs, for what was added to them since. */
export function readBothEnvFiles(env: NodeJS.ProcessEnv = process.env): void {
  loadPlainEnvFile(checkoutEnvFile, env);
  loadPlainEnvFile(packageEnvFile, env);
}

function fill(path: string, env: NodeJS.ProcessEnv, read: (value: string) => string) {
  for (const line of readLines(path)) {
    const at = line.indexOf('=');
    const key = line.slice(0, Math.max(at, 0)).trim();
    if (!key || key.startsWith('#') || env[key]) continue;
    env[key] = read(line.slice(at + 1).trim());
  }
}

function readLines(path: string): string[] {
  try {
    return path ? readFileSync(path, 'utf8').split(/\r?\n/) : [];
  } catch {
    return [];
  }
}

/** Fills variables from the configuration baked into the build. Returns whether it has set any. */
export function applyBakedPublicConfig(
  env: NodeJS.ProcessEnv,
  { packaged, file = bakedConfigFile }: { packaged: boolean; file?: string },
): boolean {
  let config: Record<string, unknown> | null;
  try {
    config = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return false;
  }
  let filled = false;
  for (const { field, variable, packagedOnly } of bakedVariables) {
    const value = String(config?.[field] || '').trim();
    if (!value || env[variable] || (packagedOnly && !packaged)) continue;
    env[variable] = value;
    filled = true;
  }
  return filled;
}
