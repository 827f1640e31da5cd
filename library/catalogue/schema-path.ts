import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { codeOf, userError } from '../../core/user-error';

const SCHEMA_MISSING = 'TAVLO_SCHEMA_MISSING';

const SCHEMA_NAME = 'schema.sql';

/**
 * Where the schema file may be. Earlier builds put it into a folder below the resources, named like the script folder.
 */
function schemaCandidates(resources: string, scripts: string): string[] {
  return [join(resources, SCHEMA_NAME), join(resources, basename(scripts), SCHEMA_NAME), join(scripts, SCHEMA_NAME)];
}

function findSchemaFile(resources: string, scripts: string, exists = existsSync): string | null {
  return schemaCandidates(resources, scripts).find((path) => exists(path)) ?? null;
}

export function readSchemaSql(resources: string, scripts: string): string {
  const path = findSchemaFile(resources, scripts);
  if (path) return readFileSync(path, 'utf8');
  const lookedIn = schemaCandidates(resources, scripts).join(', ');
  throw userError(
    SCHEMA_MISSING,
    `The database schema (schema.sql) is missing from this install. Looked in: ${lookedIn}`,
  );
}

/** The message that the user sees if the program can't start. */
export function startupFailureMessage(error: unknown, downloadPage: string): string {
  const detail = error instanceof Error ? error.message : String(error || 'Unknown error');
  if (codeOf(error) === SCHEMA_MISSING) {
    return `${detail}\n\nThis copy of Tavlo is incomplete. Please download it again from ${downloadPage}.`;
  }
  return `Tavlo could not open its local database.\n\n${detail}`;
}
