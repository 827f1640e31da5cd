import { expect, test } from 'vitest';
import { correctKdeWorkArea, withoutPanels } from './work-areas';

const SMALL = { x: 0, y: 0, width: 1366, height: 768 };
const BESIDE = { x: 1366, y: 0, width: 1920, height: 1080 };
const BELOW = { x: 0, y: 768, width: 1920, height: 1080 };

/** The numbers are a panel's size at the left, right, upper and lower edge, and its begin and end along each edge. */
test.each([
  [
    'at the bottom of the small monitor',
    [0, 0, 0, 356, 0, 0, 0, 0, 0, 0, 0, 1365],
    BESIDE,
    [0, 0, 1366, 724],
    [1366, 0, 1920, 1080],
  ],
  [
    'at the bottom of the large monitor',
    [0, 0, 0, 44, 0, 0, 0, 0, 0, 0, 1366, 3285],
    BESIDE,
    [0, 0, 1366, 768],
    [1366, 0, 1920, 1036],
  ],
  [
    'between two stacked monitors',
    [0, 0, 0, 1124, 0, 0, 0, 0, 0, 0, 0, 1365],
    BELOW,
    [0, 0, 1366, 724],
    [0, 768, 1920, 1080],
  ],
  [
    'between two monitors side by side',
    [1430, 0, 0, 0, 0, 1079, 0, 0, 0, 0, 0, 0],
    BESIDE,
    [0, 0, 1366, 768],
    [1430, 0, 1856, 1080],
  ],
])('subtracts a panel only from its own monitor: %s', (_name, strut, other, small, large) => {
  const screen = { width: other.x + other.width, height: other.y + other.height };
  const areas = [SMALL, other].map((monitor) => Object.values(withoutPanels(monitor, [strut, []], screen)));
  expect(areas).toEqual([small, large]);
});

/** KDE's values, with a panel of 40 points at the top. */
test.each([
  ['larger', [0, 40, 1280, 760], 1280, [0, 60, 1920, 1140]],
  ['smaller', [0, 60, 2880, 1740], 2880, [0, 40, 1920, 1160]],
  ['larger and a panel has changed', [0, 60, 1920, 1140], 1280, [0, 60, 1920, 1140]],
  ['smaller and a panel has changed', [0, 40, 1921, 1160], 2880, [0, 40, 1921, 1160]],
])(
  'finds the work area after the scale has become %s',
  (_name, [x = 0, y = 0, width = 0, height = 0], desktop, area) => {
    const read = correctKdeWorkArea({ x, y, width, height }, { width: 1920, height: 1200 }, desktop);
    expect(Object.values(read)).toEqual(area);
  },
);
