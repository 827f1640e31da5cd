import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { moduleFolder } from '../core/folders';
import type { ConnectionRecord } from './connections-patch';

const bakedFile = join(moduleFolder, 'platform-connections.json');

/** Returns the platform's connections from when the program was built. They apply until the service sends its own. */
export function loadBakedPlatformConnections(file = bakedFile): ConnectionRecord[] {
  try {
    const { connections } = JSON.parse(readFileSync(file, 'utf8'));
    return Array.isArray(connections) ? connections : [];
  } catch {
    return [];
  }
}
