import { useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { errorMessageOr } from './error-text';
import { showSnack } from './kit';
import { allSaved, delayExitUntilSaved } from './save-before-exit';
import { createWatchers } from './watchers';

const PAUSE_MS = 2_000;

type Save = (text: string) => unknown;

type FieldOptions = {
  /** What the text belongs to, such as the title of a certain recording. The next visit finds unsaved text by it. */
  place?: string;
  /**
   * Rejects if the text can't be saved, or returns `false` if the user already knows that. Without this function,
   * leaving the field saves nothing, and the text stays there.
   */
  save?: Save;
  /** The message for a text that could not be saved. */
  failure?: string;
  /** Each text is an additional one, and replaces none. */
  adds?: boolean;
  /** For long texts, of which a crash would destroy much. Each pause saves them as well, and Escape can't undo that. */
  inPauses?: boolean;
};

type Field = Omit<FieldOptions, 'place'> & { isDrawn: boolean };

type Draft = {
  user: string;
  field: Field;
  text: string;
  /** The text before the user changed it. Null once a change has been saved. */
  found: string | null;
  /** The text is in its field for the user to continue, because it could not be saved or was left there. */
  waits?: boolean;
  /** Removes the toast about the text. */
  endNews?: () => void;
};

const drafts = new Map<string, Draft>();
const { watch, tell } = createWatchers();
let user = '';

/** Sets the user who is typing from now on. What others have left unsaved is kept for them, and only shown to them. */
export function setTypingUser(userId: string) {
  user = userId;
}

/** What could not be saved, each with a function that tries again. */
const refused = new Map<string, () => Promise<unknown>>();

/**
 * Remembers something that would be lost with the program, so that a user who quits is asked first. Without `tryAgain`,
 * it is forgotten, because nothing is left to save.
 */
export function trackUnsaved(place: string, tryAgain?: () => Promise<unknown>) {
  if (tryAgain) refused.set(place, tryAgain);
  else refused.delete(place);
}

function put(place: string, draft: Draft) {
  drafts.set(place, draft);
  tell();
}
function drop(place: string) {
  drafts.get(place)?.endNews?.();
  if (!drafts.delete(place)) return;
  trackUnsaved(place);
  tell();
}

/**
 * Deletes a recording or meeting, together with the text that the user hasn't saved on it yet. Otherwise, a message
 * would show this text until the user closes it. If the deletion fails, the text is in its field again.
 */
export async function deleteWithText<Result>(id: string, remove: (id: string) => Promise<Result>): Promise<Result> {
  const left = [...drafts].filter(([place]) => place.endsWith(` ${id}`));
  for (const [place] of left) drop(place);
  try {
    return await remove(id);
  } catch (error) {
    for (const [place, draft] of left) put(place, draft);
    throw error;
  }
}

/** Takes the text out of its field and saves it. If that fails, it returns to the field. */
async function send(place: string, given?: Save) {
  const draft = drafts.get(place);
  const save = given ?? draft?.field.save;
  if (!draft) return;
  const { field, text, found } = draft;
  if (text.trim() === found?.trim()) return drop(place);
  if (!save) return put(place, { ...draft, waits: true });
  drop(place);
  let reason: unknown;
  try {
    if ((await save(text)) !== false) return;
  } catch (error) {
    reason = error;
  }
  const { isDrawn, failure = '' } = field;
  const isTheirs = draft.user === user;
  if (isTheirs && isDrawn && reason) showSnack(errorMessageOr(reason, failure));
  const endNews = isTheirs && !isDrawn ? showSnack(`${failure} “${text.trim()}”`, 0) : undefined;
  const since = drafts.get(place);
  if (!since || since.text === since.found) put(place, { ...draft, waits: true, endNews });
  else if (field.adds) put(place, { ...since, text: `${text}\n\n${since.text}`, endNews });
  trackUnsaved(place, () => send(place, given));
}

/** Saves the text while the user goes on writing. If that fails, it is saved when they leave the field. */
async function saveInPause(place: string) {
  const draft = drafts.get(place);
  if (!draft?.field.isDrawn || !draft.text.trim() || draft.text.trim() === draft.found?.trim()) return;
  put(place, { ...draft, found: null });
  await draft.field.save?.(draft.text);
}

/** Waits until nothing is being saved any more. Returns whether the program could end without losing anything. */
export async function waitForSaves(): Promise<boolean> {
  await allSaved();
  return !refused.size;
}

/** Also saves the text that is still in fields. */
export function saveOpenFields(): Promise<boolean> {
  for (const tryAgain of refused.values()) void delayExitUntilSaved(tryAgain());
  for (const place of drafts.keys()) void delayExitUntilSaved(send(place));
  return waitForSaves();
}

/**
 * Keeps the text of a field, from its first letter until it is saved. The text outlives its page, and is saved when the
 * page closes or the program ends. If that fails, it is in its field again, so nothing that is typed gets lost.
 */
export function useUnsaved({ place, ...options }: FieldOptions) {
  const [ownPlace] = useState(() => crypto.randomUUID());
  const at = `${user} ${place ?? ownPlace}`;
  const { current: field } = useRef<Field>({ isDrawn: true });
  Object.assign(field, options);
  const draft = useSyncExternalStore(watch, () => drafts.get(at));
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);
  useLayoutEffect(() => {
    if (draft) draft.field = field;
  }, [draft, field]);
  useLayoutEffect(() => {
    field.isDrawn = true;
    drafts.get(at)?.endNews?.();
    // Saves the text in a layout effect, because its cleanup runs before the page is gone that stores the text.
    return () => {
      field.isDrawn = false;
      void delayExitUntilSaved(send(at));
    };
  }, [at, field]);

  return {
    /** Undefined while the user isn't writing. */
    draft,
    open: (found: string) => put(at, { user, field, text: found, found }),
    type(text: string) {
      put(at, { user, found: '', ...drafts.get(at), field, text });
      clearTimeout(pause.current);
      if (options.inPauses) pause.current = setTimeout(() => saveInPause(at).catch(() => {}), PAUSE_MS);
    },
    drop: () => drop(at),
    send: (save?: Save) => delayExitUntilSaved(send(at, save)),
  };
}
