import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { moduleFolder } from '../core/folders';
import type { PlatformWindow } from '.';

/**
 * Tavlo's own recorder windows are hidden from recordings. For debugging them, a run from the checkout can turn this
 * off with an environment variable. An installed build can only do so if it was built that way.
 */
type SelfCapture = { packaged: boolean; bakedFile?: string; folder?: string; env?: NodeJS.ProcessEnv };

export function applyContentProtection(
  window: Partial<Pick<PlatformWindow, 'setHiddenFromCapture'>>,
  wanted: boolean,
  run: SelfCapture,
): boolean {
  const on = wanted && !skipContentProtection(run);
  window.setHiddenFromCapture?.(on);
  return on;
}

function skipContentProtection({ packaged, folder, bakedFile, env = process.env }: SelfCapture): boolean {
  return packaged ? readBakedFlag(bakedFile ?? bakedFlagPath(folder)) : envFlag(env, 'TAVLO_DEBUG_CAPTURE_SELF');
}

function bakedFlagPath(folder = moduleFolder): string {
  return join(folder, 'debug-capture.json');
}

function readBakedFlag(file: string): boolean {
  try {
    return JSON.parse(readFileSync(file, 'utf8')).debugCaptureSelf === true;
  } catch {
    return false;
  }
}

export function envFlag(env: NodeJS.ProcessEnv, name: string): boolean {
  return ['1', 'true'].includes((env[name] ?? '').trim().toLowerCase());
}
