import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { moduleFolder } from '../core/folders';
import type { ConnectionRecord } from './connections-patch';

const bakedFile = join(moduleFolder, 'platform-connections.json');

/** The platform's connections as they were when the program was built: what holds until the service answers. */
export function loadBakedPlatformConnections(file = bakedFile): ConnectionRecord[] {
  try {
    const { connections } = JSON.parse(readFileSync(file, 'utf8'));
    return Array.isArray(connections) ? connections : [];
  } catch {
    return [];
  }
}
