/** An organisation's instructions for its summaries, shortened so that the model has room for a transcript. */

import { join } from 'node:path';
import { readJsonRecord } from '../core/state-file';

const BUDGET = { base: 600, additions: 200, context: 8192 };
const MOST_ADDITIONS = 20;
const CHARS_PER_TOKEN = 4;
const NEAR_RATIO = 0.8;

type Addition = { version: number; addedAt: string; text: string };
export type OrgInstructionsDoc = {
  base: {
    version: number;
    updatedAt: string;
    style: string;
    glossary: { term: string; meaning: string }[];
    examples: string[];
  };
  /** The newest last. */
  additions: Addition[];
  fetchedAt: string;
};

type OrgInstructionsStamp = {
  baseVersion: number;
  additionsVersion: number;
  updatedAt: string;
  fetchedAt: string;
};
type Level = 'ok' | 'near' | 'over';

export type OrgInstructionsStatus = {
  orgId: string;
  cached: boolean;
  stamp: OrgInstructionsStamp | null;
  usage: {
    glossaryTokens: number;
    baseTokens: number;
    additionsTokens: number;
    baseCap: number;
    additionsCap: number;
    base: Level;
    additions: Level;
    additionsCount: number;
  };
  budget: typeof BUDGET;
};

const estimateTokens = (text: string) => Math.ceil(text.length / CHARS_PER_TOKEN);
const timeOf = (iso: string) => Date.parse(iso) || 0;

/** Returns a safe file name for an organisation's id. All users without an organisation share one file. */
function safeOrgId(id: string | null | undefined): string {
  const safe = (id ?? '').replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 80);
  return /^_*$/.test(safe) ? 'personal' : safe;
}

// --- The document ---------------------------------------------------------------------------------------------------

type Loose = Record<string, unknown>;
const asRecord = (value: unknown): Loose => (typeof value === 'object' && value !== null ? (value as Loose) : {});
const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const asText = (value: unknown) => String(value ?? '').trim();
const asVersion = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0);

export function normalise(loose: unknown): OrgInstructionsDoc | null {
  if (typeof loose !== 'object' || loose === null) return null;
  const { base: looseBase, additions, fetchedAt } = loose as Loose;
  const base = asRecord(looseBase);
  return {
    base: {
      version: asVersion(base.version),
      updatedAt: asText(base.updatedAt),
      style: asText(base.style),
      glossary: asList(base.glossary)
        .map(asRecord)
        .map(({ term, meaning }) => ({ term: asText(term), meaning: asText(meaning) }))
        .filter(({ term }) => term),
      examples: asList(base.examples).map(asText).filter(Boolean),
    },
    additions: asList(additions)
      .map(asRecord)
      .map(({ version, addedAt, text }) => ({
        version: asVersion(version),
        addedAt: asText(addedAt),
        text: asText(text),
      }))
      .filter(({ text }) => text)
      .sort((a, b) => a.version - b.version),
    fetchedAt: asText(fetchedAt),
  };
}

const glossaryLine = ({ term, meaning }: { term: string; meaning: string }) => `- ${term}${meaning && `: ${meaning}`}`;

function renderBase({ style, glossary, examples }: OrgInstructionsDoc['base']): string {
  return [
    ...(style ? [`Summary style: ${style}`] : []),
    ...(glossary.length ? ['Glossary:', ...glossary.map(glossaryLine)] : []),
    ...(examples.length
      ? ['Approved example summaries:', ...examples.map((text, i) => `Example ${i + 1}: ${text}`)]
      : []),
  ].join('\n');
}

const renderAdditions = (additions: readonly Addition[]) => additions.map(({ text }) => `- ${text}`).join('\n');

/**
 * Shortens the instructions to their limits. Examples are dropped first, then the glossary, then the end of the style.
 * Of the additions, the newest stay.
 */
export function enforceCaps(doc: OrgInstructionsDoc): OrgInstructionsDoc {
  const base = { ...doc.base };
  const isOver = () => estimateTokens(renderBase(base)) > BUDGET.base;
  while (isOver() && base.examples.length) base.examples = base.examples.slice(0, -1);
  while (isOver() && base.glossary.length) base.glossary = base.glossary.slice(0, -1);
  if (isOver()) base.style = base.style.slice(0, BUDGET.base * CHARS_PER_TOKEN - 20);

  let additions = doc.additions.slice(-MOST_ADDITIONS);
  while (estimateTokens(renderAdditions(additions)) > BUDGET.additions) additions = additions.slice(1);
  return { ...doc, base, additions };
}

function stamp({ base, additions, fetchedAt }: OrgInstructionsDoc): OrgInstructionsStamp {
  const last = additions.at(-1);
  const isLater = last && timeOf(last.addedAt) > timeOf(base.updatedAt);
  return {
    baseVersion: base.version,
    additionsVersion: last?.version ?? 0,
    updatedAt: isLater ? last.addedAt : base.updatedAt,
    fetchedAt,
  };
}

// --- For the model and for the settings -----------------------------------------------------------------------------

function ageText(ageMs: number): string {
  const minutes = Math.max(0, Math.round(ageMs / 60_000));
  if (minutes < 60) return `${minutes} ${minutes === 1 ? 'minute' : 'minutes'}`;
  const hours = Math.round(minutes / 60);
  if (hours < 48) return `${hours} ${hours === 1 ? 'hour' : 'hours'}`;
  return `${Math.round(hours / 24)} days`;
}

function promptBlock(doc: OrgInstructionsDoc, now: number): string {
  const { baseVersion, additionsVersion, fetchedAt } = stamp(doc);
  const additions = renderAdditions(doc.additions);
  const body = [renderBase(doc.base), additions && `Recent additions:\n${additions}`].filter(Boolean).join('\n');
  if (!body) return '';
  const age = timeOf(fetchedAt) ? ` from ${ageText(now - timeOf(fetchedAt))} ago` : ', age unknown';
  const version = `v${baseVersion}.${additionsVersion}, saved copy${age}, may be out of date`;
  return `Organisation instructions (${version}). Follow them unless the transcript says otherwise.\n${body}`;
}

function level(tokens: number, cap: number): Level {
  if (tokens > cap) return 'over';
  return tokens >= cap * NEAR_RATIO ? 'near' : 'ok';
}

function usage(doc: OrgInstructionsDoc | null): OrgInstructionsStatus['usage'] {
  const glossary = (doc?.base.glossary ?? []).map(({ term, meaning }) => `- ${term}: ${meaning}`).join('\n');
  const baseTokens = doc ? estimateTokens(renderBase(doc.base)) : 0;
  const additionsTokens = doc ? estimateTokens(renderAdditions(doc.additions)) : 0;
  return {
    glossaryTokens: estimateTokens(glossary),
    baseTokens,
    additionsTokens,
    baseCap: BUDGET.base,
    additionsCap: BUDGET.additions,
    base: level(baseTokens, BUDGET.base),
    additions: level(additionsTokens, BUDGET.additions),
    additionsCount: doc?.additions.length ?? 0,
  };
}

type Outside = { folder: string; activeOrgId: () => string | null; now?: () => number };

/** Reads the copies of instructions that are stored on this computer. Nothing downloads new ones yet. */
export function createOrgInstructions({ folder, activeOrgId, now = Date.now }: Outside) {
  const read = () => normalise(readJsonRecord(join(folder, `${safeOrgId(activeOrgId())}.json`)));
  return {
    /** Empty when the organisation wants nothing in particular. */
    prompt(): string {
      const doc = read();
      return doc ? promptBlock(enforceCaps(doc), now()) : '';
    },
    status(): OrgInstructionsStatus {
      const doc = read();
      return {
        orgId: safeOrgId(activeOrgId()),
        cached: doc !== null,
        stamp: doc && stamp(doc),
        usage: usage(doc),
        budget: BUDGET,
      };
    },
  };
}
