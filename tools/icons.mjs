// Draws the raster icons of `resources/icons` from the vector ones beside them. Run this after changing the artwork,
// and commit the result, so that neither a build nor a start needs it.
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';

const folder = join(dirname(dirname(fileURLToPath(import.meta.url))), 'resources', 'icons');
const mascot = readFileSync(join(folder, 'murri-logo.svg'), 'utf8');
const glyph = readFileSync(join(folder, 'tray-template.svg'), 'utf8');

/**
 * Draws the mascot on a rounded square, as desktops expect of program icons. `margin` is the free space on each side.
 */
function programIcon(margin) {
  const onSquare = mascot.replace('<circle cx="256" cy="256" r="256"/>', '<rect width="512" height="512" rx="116"/>');
  if (onSquare === mascot) throw new Error('The mascot has no round edge to replace.');
  const room = (512 * margin) / (1 - 2 * margin);
  return onSquare.replace('viewBox="0 0 512 512"', `viewBox="${-room} ${-room} ${512 + 2 * room} ${512 + 2 * room}"`);
}

const draw = (vector, edge) =>
  sharp(Buffer.from(vector), { density: (72 * Math.max(edge, 64) * 2) / 512 })
    .resize(edge, edge)
    .png({ compressionLevel: 9 })
    .toBuffer();

/**
 * Creates an icon for Windows: a directory with 16 bytes for each picture, then the pictures. An edge of 256 pixels is
 * written as 0.
 */
function ico(pictures) {
  const directory = Buffer.alloc(6 + 16 * pictures.length);
  directory.writeUInt16LE(1, 2);
  directory.writeUInt16LE(pictures.length, 4);
  let start = directory.length;
  pictures.forEach(({ edge, png }, i) => {
    const entry = 6 + 16 * i;
    directory.writeUInt8(edge % 256, entry);
    directory.writeUInt8(edge % 256, entry + 1);
    directory.writeUInt16LE(1, entry + 4);
    directory.writeUInt16LE(32, entry + 6);
    directory.writeUInt32LE(png.length, entry + 8);
    directory.writeUInt32LE(start, entry + 12);
    start += png.length;
  });
  return Buffer.concat([directory, ...pictures.map(({ png }) => png)]);
}

/**
 * Creates an icon for macOS, which consists of chunks. Each has a type of four letters, its length including this
 * header, and a picture.
 */
function icns(pictures) {
  const chunk = (type, content) => {
    const head = Buffer.alloc(8);
    head.write(type, 'latin1');
    head.writeUInt32BE(8 + content.length, 4);
    return Buffer.concat([head, content]);
  };
  return chunk('icns', Buffer.concat(pictures.map(({ type, png }) => chunk(type, png))));
}

const inSizes = (vector, sizes) =>
  Promise.all(sizes.map(async (size) => ({ ...size, png: await draw(vector, size.edge) })));

const write = (name, content) => writeFileSync(join(folder, name), content);

write('icon.png', await draw(programIcon(0.04), 512));
write(
  'icon.ico',
  ico(
    await inSizes(
      programIcon(0.02),
      [16, 24, 32, 48, 64, 128, 256].map((edge) => ({ edge })),
    ),
  ),
);
const macTypes = {
  icp4: 16,
  icp5: 32,
  ic11: 32,
  ic12: 64,
  ic07: 128,
  ic13: 256,
  ic08: 256,
  ic14: 512,
  ic09: 512,
  ic10: 1024,
};
const macSizes = Object.entries(macTypes).map(([type, edge]) => ({ type, edge }));
write('icon.icns', icns(await inSizes(programIcon(0.098), macSizes)));
write('murri-logo.png', await draw(mascot, 512));
write('tray.png', await draw(mascot, 48));
write('trayTemplate.png', await draw(glyph, 16));
write('trayTemplate@2x.png', await draw(glyph, 32));
