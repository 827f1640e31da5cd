import { isMark, whenOnScreen } from './on-screen';
import type { PageSize } from './page-frames';
import type { PageLink } from './page-link';

/** Boxes as x, y, width and height one after another, in pixels of the screen. */
type Boxes = number[];
/** Strokes are what is drawn on canvases. The clickable boxes are those of elements that take the pointer. */
type Drawn = { elements: Boxes; clickable: Boxes; strokes: Boxes };
type Edges = { left: number; top: number; right: number; bottom: number };

const WATCH_EVERY_MS = 66;
/** If the page has not changed for a while, only canvases can show something new. */
const REST_EVERY_MS = 250;
const REST_AFTER_MS = 500;
/**
 * Reading a whole canvas is expensive, so it only happens this often. While the user is drawing, only every second
 * pixel is read, otherwise all of them.
 */
const STROKES_EVERY_MS = 250;
const STROKES_WHILE_DRAWING_MS = 1000;
const GRID_AT_REST = 1;
const GRID_WHILE_DRAWING = 2;
const VISIBLE_ALPHA = 160;
/** How far from the pointer a stroke can reach: half the width of a line, or the head of an arrow. */
const REACH = 48;

const NOTHING: Drawn = { elements: [], clickable: [], strokes: [] };

/** After a change of size, nothing that is known about the page is valid, because everything may have moved. */
const unseenPage = () => {
  const size: PageSize = { width: innerWidth, height: innerHeight, pixels: devicePixelRatio };
  return { now: NOTHING, onScreen: NOTHING, size };
};

/**
 * Tells the window which parts of a transparent page are drawn, and which cursor to show where nothing is drawn. The
 * page itself needn't know about this.
 *
 * The rest of the page is dark and must never be visible. So a new part is reported only once it is on the screen, and
 * a removed part before the page is drawn without it.
 */
export function reportShape(link: PageLink) {
  let told = '';
  let page = unseenPage();
  /** The area in which the pointer has moved since it was pressed; null while it is up. */
  let held: Edges | null = null;
  const reach = ({ clientX, clientY }: PointerEvent) => {
    const [x, y] = [clientX * devicePixelRatio, clientY * devicePixelRatio];
    held = {
      left: Math.floor(Math.min(held?.left ?? x, x - REACH)),
      top: Math.floor(Math.min(held?.top ?? y, y - REACH)),
      right: Math.ceil(Math.max(held?.right ?? x, x + REACH)),
      bottom: Math.ceil(Math.max(held?.bottom ?? y, y + REACH)),
    };
  };
  addEventListener(
    'pointerdown',
    (event) => {
      const wasHeld = held !== null;
      reach(event);
      if (!wasHeld) lookSoon();
    },
    { capture: true },
  );
  addEventListener('pointermove', (event) => held && reach(event), { capture: true });
  for (const end of ['pointerup', 'pointercancel']) {
    addEventListener(end, () => {
      held = null;
      // Reads the canvas once more, with all pixels.
      knownStrokes = new WeakMap();
    });
  }

  /** The strokes that were last read from each canvas, and when. */
  let knownStrokes = new WeakMap<HTMLCanvasElement, { at: number; boxes: Boxes }>();
  function strokesOf(canvas: HTMLCanvasElement, edges: Edges, now: number): Boxes {
    let known = knownStrokes.get(canvas);
    if (!known || now - known.at >= (held ? STROKES_WHILE_DRAWING_MS : STROKES_EVERY_MS)) {
      known = { at: now, boxes: strokeBoxes(canvas, edges, edges, held ? GRID_WHILE_DRAWING : GRID_AT_REST) };
      knownStrokes.set(canvas, known);
      return known.boxes;
    }
    if (!held) return known.boxes;
    // Only reads the area around the pointer. A whole screen takes so long that the line would lag behind the pen.
    const onGrid = (from: number, to: number) => to - ((to - from) & (GRID_WHILE_DRAWING - 1));
    const area = {
      left: onGrid(edges.left, Math.max(edges.left, held.left)),
      top: onGrid(edges.top, Math.max(edges.top, held.top)),
      right: Math.min(edges.right, held.right),
      bottom: Math.min(edges.bottom, held.bottom),
    };
    return [...boxesOutside(known.boxes, area), ...strokeBoxes(canvas, edges, area, GRID_WHILE_DRAWING)];
  }

  addEventListener('resize', () => {
    // The window shows nothing until it gets a new shape, which happens once the page was drawn in its new size.
    told = '';
    page = unseenPage();
    look();
  });

  let timer: ReturnType<typeof setTimeout> | undefined;
  let changedAt = 0;
  const changes = new MutationObserver((records) => {
    if (records.every(isMark)) return;
    const rested = performance.now() - changedAt > REST_AFTER_MS;
    changedAt = performance.now();
    if (records.some(({ removedNodes }) => removedNodes.length > 0)) look();
    if (rested && !held) lookSoon();
  });
  changes.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });

  // Looks at every frame while the pointer is down, because what it drags or draws must follow it. Otherwise a timer is
  // enough, which can be a few frames late but doesn't make the browser draw frames.
  function lookSoon() {
    clearTimeout(timer);
    if (held) requestAnimationFrame(lookOn);
    else timer = setTimeout(lookOn, performance.now() - changedAt > REST_AFTER_MS ? REST_EVERY_MS : WATCH_EVERY_MS);
  }

  function lookOn() {
    lookSoon();
    look();
  }

  function look() {
    if (!document.body) return;
    const at = performance.now();
    const now = drawnBoxes(document.body, devicePixelRatio, (canvas, edges) => strokesOf(canvas, edges, at));
    if (isSame(now, page.now)) return;
    const looked = page;
    looked.now = now;
    tell();
    void whenOnScreen().then(() => {
      looked.onScreen = now;
      tell();
    });
  }

  function tell() {
    const { now, onScreen, size } = page;
    // If there are other strokes, removed ones stay in the shape for a moment. The page still shows them, on its canvas
    // with `data-behind`.
    const strokes = now.strokes.length > 0 ? onScreen.strokes : [];
    const boxes = [...common(onScreen.elements, now.elements), ...strokes];
    const text = boxes.join();
    if (text === told) return;
    told = text;
    void link.wish({ name: 'shape', boxes, clickable: now.clickable, size });
  }
  lookSoon();

  let cursor = '';
  addEventListener('pointermove', ({ target }) => {
    const now = getComputedStyle(target as Element).cursor;
    if (now === cursor) return;
    cursor = now;
    void link.wish({ name: 'cursor', cursor });
  });
}

function drawnBoxes(
  root: Element,
  scale: number,
  strokesOf: (canvas: HTMLCanvasElement, edges: Edges) => Boxes,
): Drawn {
  const elements: Boxes = [];
  const clickable: Boxes = [];
  const strokes: Boxes = [];
  const screen = { left: 0, top: 0, right: Math.round(innerWidth * scale), bottom: Math.round(innerHeight * scale) };

  const scaled = ({ left, top, right, bottom }: DOMRect): Edges => ({
    left: Math.max(screen.left, Math.floor(left * scale)),
    top: Math.max(screen.top, Math.floor(top * scale)),
    right: Math.min(screen.right, Math.ceil(right * scale)),
    bottom: Math.min(screen.bottom, Math.ceil(bottom * scale)),
  });

  function add({ left, top, right, bottom }: Edges) {
    if (right > left && bottom > top) elements.push(left, top, right - left, bottom - top);
  }

  function addText(element: Element) {
    for (const node of element.childNodes) {
      if (node.nodeType !== Node.TEXT_NODE || !node.nodeValue?.trim()) continue;
      const range = document.createRange();
      range.selectNodeContents(node);
      for (const line of range.getClientRects()) add(scaled(line));
    }
  }

  /** `covered` is the drawn box around the element. Whatever is inside that box is visible anyway. */
  function walk(element: Element, covered: Edges | null) {
    // This element only covers the places of removed strokes until the window has its new shape.
    if (element.hasAttribute('data-behind')) return;
    const style = getComputedStyle(element);
    if (style.display === 'none' || Number(style.opacity) < 0.02) return;
    const rect = element.getBoundingClientRect();
    const edges = scaled(rect);
    // Styles give lengths without the CSS zoom, but positions include it. Older browsers don't have this property.
    const zoom = element.currentCSSZoom ?? 1;
    const inside =
      covered &&
      edges.left >= covered.left &&
      edges.top >= covered.top &&
      edges.right <= covered.right &&
      edges.bottom <= covered.bottom;
    let around = covered;
    const own = elements.length;

    if (!inside && style.visibility === 'visible') {
      if (element instanceof HTMLCanvasElement) for (const edge of strokesOf(element, edges)) strokes.push(edge);
      else if (isPicture(element) || hasBackground(style)) {
        addRounded(edges, cornerRadius(style, rect, zoom) * scale, add);
        // The round corners don't matter here, because content that reaches into them is clipped.
        around = edges;
      } else {
        addBorders(style, edges, scale * zoom, add);
        addText(element);
      }
    }
    if (style.pointerEvents !== 'none') clickable.push(...elements.slice(own));
    if (element instanceof SVGElement) return;
    for (const child of element.children) walk(child, around);
  }

  walk(root, null);
  return { elements, clickable, strokes };
}

const isSame = (one: Drawn, other: Drawn) =>
  one.elements.join() === other.elements.join() && one.strokes.join() === other.strokes.join();

const isPicture = (element: Element) =>
  element instanceof HTMLImageElement || element instanceof HTMLVideoElement || element instanceof SVGSVGElement;

const isSeen = (colour: string) => !/^rgba\(.*, 0(\.0\d*)?\)$|^transparent$/.test(colour);

const hasBackground = (style: CSSStyleDeclaration) =>
  isSeen(style.backgroundColor) || style.backgroundImage !== 'none' || style.backdropFilter !== 'none';

function cornerRadius(style: CSSStyleDeclaration, { width, height }: DOMRect, zoom: number): number {
  const given = Number.parseFloat(style.borderTopLeftRadius) || 0;
  const wanted = style.borderTopLeftRadius.includes('%') ? (given / 100) * width : given * zoom;
  return Math.min(wanted, width / 2, height / 2);
}

/** Adds one box for each row of pixels in which the corners curve, and a single box between them. */
function addRounded({ left, top, right, bottom }: Edges, radius: number, add: (edges: Edges) => void) {
  const rows = Math.floor(radius);
  for (let row = 0; row < rows; row += 1) {
    const inset = Math.round(radius - Math.sqrt(radius ** 2 - (radius - row - 0.5) ** 2));
    add({ left: left + inset, right: right - inset, top: top + row, bottom: top + row + 1 });
    add({ left: left + inset, right: right - inset, top: bottom - row - 1, bottom: bottom - row });
  }
  add({ left, right, top: top + rows, bottom: bottom - rows });
}

function addBorders(style: CSSStyleDeclaration, edges: Edges, scale: number, add: (edges: Edges) => void) {
  const { left, top, right, bottom } = edges;
  const wide = (side: 'Left' | 'Top' | 'Right' | 'Bottom') =>
    isSeen(style[`border${side}Color`]) ? Math.round(Number.parseFloat(style[`border${side}Width`]) * scale) : 0;
  add({ ...edges, bottom: top + wide('Top') });
  add({ ...edges, top: bottom - wide('Bottom') });
  add({ ...edges, right: left + wide('Left') });
  add({ ...edges, left: right - wide('Right') });
}

/** A run of pixels is stored as one number: its first column times this, plus the column after its last. */
const RUN_BASE = 65_536;
let scratch: CanvasRenderingContext2D | null = null;

const oneByOne = (boxes: Boxes) =>
  Array.from(
    { length: boxes.length / 4 },
    (_, at) => boxes.slice(4 * at, 4 * at + 4) as [number, number, number, number],
  );

/** Returns the areas that boxes of both lists cover. */
function common(some: Boxes, others: Boxes): Boxes {
  if (some.join() === others.join()) return some;
  const boxes: Boxes = [];
  const second = oneByOne(others);
  for (const [x, y, width, height] of oneByOne(some)) {
    for (const [left, top, across, down] of second) {
      const [fromX, fromY] = [Math.max(x, left), Math.max(y, top)];
      const [toX, toY] = [Math.min(x + width, left + across), Math.min(y + height, top + down)];
      if (toX > fromX && toY > fromY) boxes.push(fromX, fromY, toX - fromX, toY - fromY);
    }
  }
  return boxes;
}

/** Returns the boxes that are not completely inside the area. */
function boxesOutside(boxes: Boxes, { left, top, right, bottom }: Edges): Boxes {
  const outside: Boxes = [];
  for (const [x, y, width, height] of oneByOne(boxes)) {
    const inside = x >= left && y >= top && x + width <= right && y + height <= bottom;
    if (!inside) outside.push(x, y, width, height);
  }
  return outside;
}

/**
 * Returns the strokes in one area of a canvas, as runs of pixels. Runs that are the same in the next row become one
 * box. `edges` is the position of the whole canvas.
 */
function strokeBoxes(canvas: HTMLCanvasElement, edges: Edges, area: Edges, grid: number): Boxes {
  const boxes: Boxes = [];
  const { left, top, right, bottom } = area;
  const width = Math.ceil((right - left) / grid);
  const height = Math.ceil((bottom - top) / grid);
  scratch ??= document.createElement('canvas').getContext('2d', { willReadFrequently: true });
  if (!scratch || width < 1 || height < 1 || !canvas.width || !canvas.height) return boxes;
  scratch.canvas.width = width;
  scratch.canvas.height = height;
  const across = canvas.width / (edges.right - edges.left);
  const down = canvas.height / (edges.bottom - edges.top);
  const from = [(left - edges.left) * across, (top - edges.top) * down] as const;
  scratch.drawImage(canvas, ...from, width * grid * across, height * grid * down, 0, 0, width, height);
  const pixels = new Uint32Array(scratch.getImageData(0, 0, width, height).data.buffer);
  // Alpha is the highest byte.
  const isDrawn = (at: number) => (pixels[at] ?? 0) >>> 24 >= VISIBLE_ALPHA;

  let open = new Map<number, number>();
  for (let row = 0; row <= height; row += 1) {
    const runs = new Map<number, number>();
    for (let column = 0; row < height && column < width; column += 1) {
      if (!isDrawn(row * width + column)) continue;
      const first = column;
      while (column < width && isDrawn(row * width + column)) column += 1;
      const run = first * RUN_BASE + column;
      runs.set(run, open.get(run) ?? row);
    }
    for (const [run, from] of open) {
      if (runs.has(run)) continue;
      const first = Math.floor(run / RUN_BASE);
      boxes.push(left + first * grid, top + from * grid, ((run % RUN_BASE) - first) * grid, (row - from) * grid);
    }
    open = runs;
  }
  return boxes;
}
