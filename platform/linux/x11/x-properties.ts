import type { XClient, XProperty } from 'x11';
import { atom, reply } from './x-link';

/** Atoms that have the same number on every X server. */
export const ATOM = 4;
export const CARDINAL = 6;
export const STRING = 31;
export const WM_HINTS = 35;
export const WM_NAME = 39;
export const WM_NORMAL_HINTS = 40;
export const WM_SIZE_HINTS = 41;
export const WM_CLASS = 67;

const MOST_WORDS = 4_096;

/** Returns the atoms for these names. */
export async function atomsFor<Name extends string>(X: XClient, names: readonly Name[]): Promise<Record<Name, number>> {
  const pairs = await Promise.all(names.map(async (name) => [name, await atom(X, name)] as const));
  return Object.fromEntries(pairs) as Record<Name, number>;
}

/** Returns a property with its type; null if the window is gone. */
export const findProperty = (X: XClient, id: number, name: number, words = MOST_WORDS): Promise<XProperty | null> =>
  reply<XProperty>((answered) => X.GetProperty(0, id, name, 0, 0, words, answered)).catch(() => null);

/** Returns the data of a property; empty if the window doesn't have it, or is gone. */
export async function readProperty(X: XClient, id: number, name: number, words = MOST_WORDS): Promise<Buffer> {
  const property = await findProperty(X, id, name, words);
  return property?.data ?? Buffer.alloc(0);
}

/** Reads a property that is a list of numbers. */
export const readUint32List = (data: Buffer): number[] =>
  Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
