import { delayExitUntilSaved } from './save-before-exit';
import { createWatchers } from './watchers';

/** How a part of a record is stored. */
type PartStore<Item, Value> = {
  /** Reads the stored value, if others change this part as well. The user's change is then applied to their version. */
  read?: () => Promise<Value>;
  /** Returns the changed fields of the record, as far as they are known. */
  save: (value: Value) => Promise<Partial<Item>>;
};

type Outside<Item> = {
  parts: { [Part in keyof Item]?: PartStore<Item, Item[Part]> };
  readAll: () => Promise<Partial<Item>>;
  /** Lets only one page at a time read or save this record. */
  inTurn: <Result>(work: () => Promise<Result>) => Promise<Result>;
  /** Called whenever an answer of the main process has changed the record. */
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

/** Holds the open recording or meeting for its page: the stored record, and the user's changes that aren't saved. */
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

  /** Applies new values. Equal parts stay the same objects, so that nothing renders again for them. */
  function learn(news: Partial<Item>) {
    const changed = Object.entries(news).filter(([part, value]) => !isSame(value, stored[part as keyof Item]));
    if (changed.length) stored = { ...stored, ...Object.fromEntries(changed) };
    show();
    return changed.length > 0;
  }
  /** Applies an answer. This must happen before the next turn begins. */
  const take = (news: Partial<Item>) => {
    if (learn(news)) onStored(stored);
  };

  /** Runs one save after another. Each contains everything that was changed by then. */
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
        // Later changes build on these, so the next attempt includes them.
        if (waiting().length > sent.length) continue;
        drop();
        show();
        for (const { failed } of sent) failed(reason);
      }
    }
    sending.delete(part);
  }

  /** Reads the record again, after something that changes it or takes so long that its own answer is out of date. */
  const refresh = () => inTurn(async () => take(await readAll())).catch(() => {});

  return {
    watch,
    shown: () => shown,

    /**
     * Shows a change at once and saves it. If that fails, the change disappears and the promise rejects. Typed text
     * then returns to its field (`ui/unsaved.ts`). `make` may be called more than once, always with the latest value.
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
      return delayExitUntilSaved(saving);
    },

    /**
     * Applies an update that nobody has requested. It may be older than the user's last changes, so these are kept, and
     * the stored record is read again.
     */
    arrive(news: Partial<Item>) {
      const others = Object.entries(news).filter(([part]) => !changedHere.has(part as keyof Item));
      learn(Object.fromEntries(others) as Partial<Item>);
      return refresh();
    },

    refresh,
  };
}
