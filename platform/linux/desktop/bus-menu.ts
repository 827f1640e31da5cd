/*
 * Presents a list of menu items as a D-Bus object that panels query. `set` swaps the list and
 * emits `LayoutUpdated`; panels then ask for layout and properties, which are computed from the
 * current list at each request. Clicks come back as events and end in the `choose` of the item
 * with that ID. The list, revision and ID counter belong to one `serveMenu` call.
 */
import type { MenuItem } from '../../index';
import { type Bus, variant } from './bus';

const MENU = 'com.canonical.dbusmenu';

type Entry = { id: number; item: MenuItem };

const labelOf = (item: MenuItem) => (item.kind === 'separator' ? '' : item.label);

/** Serves the tray menu over D-Bus. Panels read and draw it, and report clicks. */
export function serveMenu(bus: Bus, path: string) {
  let entries: Entry[] = [];
  let revision = 1;
  // IDs start at 1, because 0 is the root of the menu and the counter rises before each use.
  let lastId = 0;

  const find = (id: number) => entries.find((entry) => entry.id === id);

  function properties(id: number): Record<string, unknown> {
    if (id === 0) return { 'children-display': variant('s', 'submenu') };
    const item = find(id)?.item;
    if (!item) return {};
    if (item.kind === 'separator') return { type: variant('s', 'separator') };
    return {
      // A single underscore would mark the letter after it as a keyboard shortcut.
      label: variant('s', item.label.replaceAll('_', '__')),
      enabled: variant('b', item.enabled !== false),
      ...(item.checked !== undefined && {
        'toggle-type': variant('s', 'checkmark'),
        'toggle-state': variant('i', item.checked ? 1 : 0),
      }),
    };
  }

  function happened(id: number, event: string) {
    const item = find(id)?.item;
    // Disabled items and separators are checked here too, so a click that a panel reports for them
    // does nothing.
    if (event !== 'clicked' || !item || item.kind === 'separator' || item.enabled === false) return;
    item.choose?.();
  }

  const served = bus.serve(path, {
    [MENU]: {
      properties: {
        Version: { type: 'u', read: () => 3 },
        TextDirection: { type: 's', read: () => 'ltr' },
        Status: { type: 's', read: () => 'normal' },
        IconThemePath: { type: 'as', read: () => [] },
      },
      methods: {
        GetLayout: {
          takes: 'iias',
          gives: 'u(ia{sv}av)',
          run: (parent: number) => {
            // The menu is flat: only the root has children, so each child carries an empty list of
            // its own.
            const children =
              parent === 0 ? entries.map(({ id }) => variant('(ia{sv}av)', [id, properties(id), []])) : [];
            return [revision, [parent, properties(parent), children]];
          },
        },
        GetGroupProperties: {
          takes: 'aias',
          gives: 'a(ia{sv})',
          run: (ids: number[]) => {
            // An empty list asks for all items.
            const wanted = ids.length ? ids : entries.map(({ id }) => id);
            return [wanted.map((id) => [id, properties(id)])];
          },
        },
        GetProperty: {
          takes: 'is',
          gives: 'v',
          run: (id: number, name: string) => [properties(id)[name] ?? variant('s', '')],
        },
        Event: {
          takes: 'isvu',
          run: (id: number, event: string) => {
            happened(id, event);
            return undefined;
          },
        },
        EventGroup: {
          takes: 'a(isvu)',
          gives: 'ai',
          run: (events: [number, string][]) => {
            for (const [id, event] of events) happened(id, event);
            return [events.flatMap(([id]) => (find(id) ? [] : [id]))];
          },
        },
        AboutToShow: { takes: 'i', gives: 'b', run: () => [false] },
        AboutToShowGroup: { takes: 'ai', gives: 'aiai', run: () => [[], []] },
      },
      signals: { LayoutUpdated: 'ui', ItemsPropertiesUpdated: 'a(ia{sv})a(ias)', ItemActivationRequested: 'iu' },
    },
  });

  return {
    set(items: MenuItem[]) {
      // An item keeps its ID while its label stays the same. If the menu changes while it is open, a click still
      // chooses the item that the user has read there, and not the one that took its place.
      const before = new Set(entries);
      entries = items.map((item) => {
        const label = labelOf(item);
        // With `Open` as 1 and `Quit` as 2, a new list of `Open`, `Pause` and `Quit` gets the IDs
        // 1, 3 and 2. Separators have no label, so they get a new ID each time.
        const same = label && [...before].find((entry) => labelOf(entry.item) === label);
        if (same) {
          // An old entry is used up once matched, so two items with the same label still get
          // different IDs.
          before.delete(same);
          return { id: same.id, item };
        }
        lastId += 1;
        return { id: lastId, item };
      });
      // Must rise before the signal, which carries the new number. The 0 after it names the root,
      // so the whole layout counts as changed.
      revision += 1;
      served.emit(MENU, 'LayoutUpdated', revision, 0);
    },
    remove: served.remove,
  };
}
