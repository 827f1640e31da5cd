// Simplified national flags. Each language has one, for pages that offer a choice of languages.

function flag(width: number, height: number, drawing: string) {
  const image = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${drawing}</svg>`;
  return `data:image/svg+xml,${encodeURIComponent(image)}`;
}

const rows = (...colours: string[]) =>
  flag(3, 2, colours.map((colour, i) => `<path fill="${colour}" d="M0 ${(2 * i) / colours.length}h3V2H0z"/>`).join(''));

const columns = (...colours: string[]) =>
  flag(3, 2, colours.map((colour, i) => `<path fill="${colour}" d="M${(3 * i) / colours.length} 0V2H3V0z"/>`).join(''));

/** A five-pointed star with a radius of 1. `place` is the transformation that moves, rotates and scales it. */
const star = (place: string, colour: string) =>
  `<path fill="${colour}" transform="${place}" d="M0-1 .588.809-.951-.309H.951L-.588.809z"/>`;

export const flags = {
  unitedKingdom: flag(
    60,
    30,
    '<path fill="#012169" d="M0 0h60v30H0z"/>' +
      '<path stroke="#fff" stroke-width="6" d="m0 0 60 30M60 0 0 30"/>' +
      '<path stroke="#c8102e" stroke-width="2" d="m0 0 60 30M60 0 0 30"/>' +
      '<path stroke="#fff" stroke-width="10" d="M30 0v30M0 15h60"/>' +
      '<path stroke="#c8102e" stroke-width="6" d="M30 0v30M0 15h60"/>',
  ),
  france: columns('#002654', '#fff', '#ce1126'),
  germany: rows('#000', '#d00', '#ffce00'),
  spain: flag(3, 2, '<path fill="#aa151b" d="M0 0h3v2H0z"/><path fill="#f1bf00" d="M0 .5h3v1H0z"/>'),
  italy: columns('#009246', '#fff', '#ce2b37'),
  poland: rows('#fff', '#dc143c'),
  czechRepublic: flag(
    3,
    2,
    '<path fill="#fff" d="M0 0h3v1H0z"/><path fill="#d7141a" d="M0 1h3v1H0z"/><path fill="#11457e" d="m0 0 1.5 1L0 2z"/>',
  ),
  russia: rows('#fff', '#0039a6', '#d52b1e'),
  turkey: flag(
    30,
    20,
    '<path fill="#e30a17" d="M0 0h30v20H0z"/><circle cx="10" cy="10" r="5" fill="#fff"/>' +
      `<circle cx="11.25" cy="10" r="4" fill="#e30a17"/>${star('translate(15.8 10) rotate(-90) scale(2.5)', '#fff')}`,
  ),
  china: flag(
    30,
    20,
    `<path fill="#ee1c25" d="M0 0h30v20H0z"/>${star('translate(5 5) scale(3)', '#ff0')}` +
      star('translate(10 2) rotate(23)', '#ff0') +
      star('translate(12 4) rotate(46)', '#ff0') +
      star('translate(12 7) rotate(70)', '#ff0') +
      star('translate(10 9) rotate(21)', '#ff0'),
  ),
  saudiArabia: flag(
    30,
    20,
    '<path fill="#006c35" d="M0 0h30v20H0z"/>' +
      '<text x="15" y="10" fill="#fff" font-size="3.4" text-anchor="middle">لا إله إلا الله محمد رسول الله</text>' +
      '<path stroke="#fff" stroke-width=".7" d="M8 14h14M20 13v2"/>',
  ),
};
