/** The browser tells when something is on the screen only of texts and pictures that are new. So there is one for each wait. */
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

/** Settles when the page is on the screen as it is now, and not as soon as the browser begins to draw it. */
export async function whenOnScreen() {
  marks ??= createMarks();
  const { place, awaited } = marks;
  place.insertAdjacentHTML('beforeend', MARK);
  const mark = place.lastElementChild;
  await new Promise<void>((onScreen) => awaited.set(mark, onScreen));
  awaited.delete(mark);
  mark?.remove();
}

/** A change that only a wait has made. */
export const isMark = ({ target }: MutationRecord) => target === marks?.place;
