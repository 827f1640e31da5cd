import type { XClient } from 'x11';

/** Glyphs of the X cursor font for the cursors that pages ask for. */
const GLYPHS: Record<string, number> = { default: 68, crosshair: 34, pointer: 60, move: 52, grab: 52, text: 152 };

const BLACK = { R: 0, G: 0, B: 0 };
const WHITE = { R: 0xffff, G: 0xffff, B: 0xffff };

/** Returns a function that finds the cursor for a CSS name. Each cursor is created when it is first needed. */
export function createCursors(X: XClient) {
  const cursors = new Map<number, number>();
  let font = 0;
  return (name: string): number => {
    const glyph = GLYPHS[name] ?? GLYPHS.default ?? 0;
    if (!font) {
      font = X.AllocID();
      X.OpenFont(font, 'cursor');
    }
    const cursor = cursors.get(glyph) ?? X.AllocID();
    if (!cursors.has(glyph)) X.CreateGlyphCursor(cursor, font, font, glyph, glyph + 1, BLACK, WHITE);
    cursors.set(glyph, cursor);
    return cursor;
  };
}
