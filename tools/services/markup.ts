/** Text that is already HTML. Templates escape everything else. */
export class Markup {
  constructor(readonly text: string) {}
}

type Value = Markup | string | number | null | undefined | false | Value[];

function render(value: Value): string {
  if (value instanceof Markup) return value.text;
  if (Array.isArray(value)) return value.map(render).join('');
  if (value === null || value === undefined || value === false) return '';
  // The ampersand goes first: as a later step, it would escape the ampersands of the other
  // replacements a second time.
  return String(value)
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&#39;');
}

export function html(pieces: TemplateStringsArray, ...values: Value[]): Markup {
  // Without a start value, reduce begins with the first piece and index 1, so values[index - 1]
  // belongs directly before piece.
  return new Markup(pieces.reduce((text, piece, index) => text + render(values[index - 1]) + piece));
}
