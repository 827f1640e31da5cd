import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { MurriBridge } from '../app/operations';
import { bridge } from './bridge';

type Outside<Item> = { murri: MurriBridge; onChange: (item: Item) => void };

type Keeper<Item, Shown> = {
  watch: (onChange: () => void) => () => void;
  shown: () => Shown;
  refresh: () => Promise<void>;
  /** Applies a change from outside the page. */
  arrive: (item: Item) => void;
};

/** Returns the open recording or meeting with its keeper, while its page is open. `onChange` gets what was saved. */
export function useKeptRecord<Item, Shown, ItsKeeper extends Keeper<Item, Shown>>(
  item: Item,
  onChange: (item: Item) => void,
  keep: (first: Item, outside: Outside<Item>) => ItsKeeper & Keeper<Item, Shown>,
) {
  const latest = useRef(onChange);
  latest.current = onChange;
  const [keeper] = useState(() => keep(item, { murri: bridge(), onChange: (changed) => latest.current(changed) }));
  // The item comes from a list, which may be older than the item's last change.
  useEffect(() => void keeper.refresh(), [keeper]);
  useEffect(() => keeper.arrive(item), [keeper, item]);
  return [useSyncExternalStore(keeper.watch, keeper.shown), keeper] as const;
}
