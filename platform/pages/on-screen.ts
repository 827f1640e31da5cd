/** The browser only reports when new text or pictures are on the screen, so every wait adds this one. */
const MARK = `<p elementtiming style="position: fixed; top: 0; left: 0; width: 1px; height: 1px; overflow: hidden">.</p>`;

let marks: ReturnType<typeof createMarks> | undefined;

function createMarks() {
  const place = document.createElement('div');
  const awaited = new Map<Element | null, () => void>();
  const seen = new PerformanceObserver((list) => {
    for (const { element } of list.getEntries() as (PerformanceEntry & { element: Element | null })[]) {
      awaited.get(element)?.();
    }
  });
  seen.observe({ type: 'element' });
  document.documentElement.append(place);
  return { place, awaited };
}

/** Resolves once the current state of the page is on the screen, not already when the browser begins to draw it. */
export async function whenOnScreen() {
  marks ??= createMarks();
  const { place, awaited } = marks;
  place.insertAdjacentHTML('beforeend', MARK);
  const mark = place.lastElementChild;
  await new Promise<void>((onScreen) => awaited.set(mark, onScreen));
  awaited.delete(mark);
  mark?.remove();
}

/** Whether a change of the page comes only from adding or removing such a mark. */
export const isMark = ({ target }: MutationRecord) => target === marks?.place;
