import { createWatchers } from './watchers';
import { untilSaved } from './when-typing-ends';

/** How a part of a record is stored. */
type PartStore<Item, Value> = {
  /** What is stored now, for a part that others write as well: a change is then made to theirs. */
  read?: () => Promise<Value>;
  /** Answers what the record has become, as far as that is known. */
  save: (value: Value) => Promise<Partial<Item>>;
};

type Outside<Item> = {
  parts: { [Part in keyof Item]?: PartStore<Item, Item[Part]> };
  readAll: () => Promise<Partial<Item>>;
  /** Whatever reads or saves this record waits for its turn here, from whichever page it comes. */
  inTurn: <Result>(work: () => Promise<Result>) => Promise<Result>;
  /** Gets the record whenever an answer of the main process has changed it. */
  onStored: (item: Item) => void;
};

type Change<Item> = {
  part: keyof Item;
  make: (item: Item) => Item;
  saved: () => void;
  failed: (reason: unknown) => void;
};

export type RecordKeeper<Item extends object> = ReturnType<typeof createRecordKeeper<Item>>;

const isSame = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other);

const withChanges = <Item>(item: Item, changes: Change<Item>[]) =>
  changes.reduce((changed, { make }) => make(changed), item);

/**
 * Keeps the open recording or meeting for its page: what is known to be stored, and on top of it what the user has
 * changed and what is not saved yet.
 */
export function createRecordKeeper<Item extends object>(first: Item, outside: Outside<Item>) {
  const { parts, readAll, inTurn, onStored } = outside;
  let stored = first;
  let shown = first;
  let changes: Change<Item>[] = [];
  const changedHere = new Set<keyof Item>();
  const sending = new Set<keyof Item>();
  const { watch, tell } = createWatchers();

  function show() {
    shown = withChanges(stored, changes);
    tell();
  }

  /** Parts that are the same stay the same object, so that nothing is drawn anew for them. */
  function learn(news: Partial<Item>) {
    const changed = Object.entries(news).filter(([part, value]) => !isSame(value, stored[part as keyof Item]));
    if (changed.length) stored = { ...stored, ...Object.fromEntries(changed) };
    show();
    return changed.length > 0;
  }
  /** An answer. It has to be known before the next turn begins. */
  const take = (news: Partial<Item>) => {
    if (learn(news)) onStored(stored);
  };

  /** Saves go out one after another, each with all that has been changed by then. */
  async function send<Part extends keyof Item>(part: Part, { read, save }: PartStore<Item, Item[Part]>) {
    const waiting = () => changes.filter((change) => change.part === part);
    sending.add(part);
    while (waiting().length) {
      let sent: Change<Item>[] = [];
      const drop = () => {
        changes = changes.filter((change) => !sent.includes(change));
      };
      try {
        await inTurn(async () => {
          sent = waiting();
          const before = read ? await read() : stored[part];
          const value = withChanges({ ...stored, [part]: before }, sent)[part];
          const answer = isSame(value, before) ? {} : await save(value);
          drop();
          take({ [part]: value, ...answer } as Partial<Item>);
        });
        for (const { saved } of sent) saved();
      } catch (reason) {
        // What was changed since builds upon this, and takes it along in the next attempt.
        if (waiting().length > sent.length) continue;
        drop();
        show();
        for (const { failed } of sent) failed(reason);
      }
    }
    sending.delete(part);
  }

  /** After what changes the record by itself, or takes so long that its answer is old. */
  const refresh = () => inTurn(async () => take(await readAll())).catch(() => {});

  return {
    watch,
    shown: () => shown,

    /**
     * Shows a change at once and saves it. When it can't be saved it is gone again, and the promise rejects: words go
     * back to their field then (`ui/unsaved.ts`). `make` may be called more than once, always with the newest value.
     */
    change<Part extends keyof Item>(part: Part, make: (value: Item[Part]) => Item[Part]): Promise<void> {
      const store = parts[part];
      if (!store) throw new Error(`Nobody has said how "${String(part)}" is stored.`);
      changedHere.add(part);
      const saving = new Promise<void>((saved, failed) => {
        const makeTo = (item: Item) => ({ ...item, [part]: make(item[part]) });
        changes = [...changes, { part, make: makeTo, saved, failed }];
      });
      show();
      if (!sending.has(part)) void send(part, store as PartStore<Item, Item[Part]>);
      return untilSaved(saving);
    },

    /**
     * News that nobody has asked for. They may have been read before the user's last changes, so these stay, and what
     * is stored is read again.
     */
    arrive(news: Partial<Item>) {
      const others = Object.entries(news).filter(([part]) => !changedHere.has(part as keyof Item));
      learn(Object.fromEntries(others) as Partial<Item>);
      return refresh();
    },

    refresh,
  };
}
