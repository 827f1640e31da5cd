import { Button, ChoiceRow, type IconName, swatch, ToggleState } from '../kit';

/** The recordings that the preview shows. */
export const SAMPLES = [
  {
    title: 'Onboarding walkthrough',
    facts: '12 Mar 2026, 09:15 · 4m 12s',
    tags: ['Design', 'Onboarding'],
    colours: ['#dfe9ff', '#7aa7ff'],
  },
  {
    title: 'Checkout bug on small screens',
    facts: '11 Mar 2026, 16:40 · 58s',
    tags: ['Bug'],
    colours: ['#ffe6e9', '#ff8fa3'],
    online: true,
  },
  {
    title: 'Quarterly numbers explained for the new team in Gdańsk',
    facts: '10 Mar 2026, 11:02 · 12m 5s',
    tags: [],
    colours: ['#e7e1ff', '#9b86ff'],
  },
  {
    title: 'How to export a report',
    facts: '9 Mar 2026, 14:31 · 2m 40s',
    tags: ['How-to', 'Support'],
    colours: ['#d9f6ff', '#4fcdf5'],
    shared: 3,
  },
  { title: 'Release 4.2 demo', facts: '6 Mar 2026, 10:00 · 7m 3s', tags: ['Release'], colours: ['#fff0d4', '#ffc45e'] },
  {
    title: 'Map editor, first idea',
    facts: '5 Mar 2026, 17:55 · 1m 9s',
    tags: [],
    colours: ['#e6fbd0', '#a7e05a'],
    online: true,
  },
];

/** Draws a sample screenshot: a window with a side bar, some lines and a chart. */
export function samplePicture([light, strong]: string[], width = 640, height = 360) {
  const bars = [40, 72, 54, 96, 78, 118, 104]
    .map((bar, i) => `<rect x="${292 + i * 36}" y="${268 - bar}" width="22" height="${bar}" rx="5" fill="${strong}"/>`)
    .join('');
  const image = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 640 360" preserveAspectRatio="xMidYMid slice">
    <rect width="640" height="360" fill="${light}"/><rect x="64" y="44" width="512" height="272" rx="14" fill="#fff"/>
    <path d="M64 58a14 14 0 0 1 14-14h128v272H78a14 14 0 0 1-14-14z" fill="${strong}" opacity=".22"/>
    <g fill="${strong}" opacity=".55"><rect x="86" y="72" width="84" height="10" rx="5"/><rect x="86" y="98" width="64" height="8" rx="4"/><rect x="86" y="120" width="76" height="8" rx="4"/><rect x="86" y="142" width="52" height="8" rx="4"/></g>
    <rect x="232" y="72" width="150" height="14" rx="7" fill="#1b1f5c" opacity=".75"/><rect x="232" y="98" width="290" height="8" rx="4" fill="#1b1f5c" opacity=".16"/>${bars}</svg>`;
  return `data:image/svg+xml,${encodeURIComponent(image)}`;
}

export function SampleLevels({ className = 'voice-wave' }: { className?: string }) {
  const bars = [8, 14, 11, 18, 12, 16, 9, 6];
  return (
    <svg className={className} viewBox="0 0 100 20" aria-hidden="true">
      {bars.map((height, i) => (
        <rect
          // biome-ignore lint/suspicious/noArrayIndexKey: the bars never change
          key={i}
          x={i * 12.5 + 3.4}
          y={10 - height / 2}
          width={5.75}
          height={height}
          rx={2.9}
          fill="currentColor"
        />
      ))}
    </svg>
  );
}

export const nothing = () => {};

export const picture = (i: number) => samplePicture(SAMPLES[i % SAMPLES.length]?.colours ?? []);

export const TOOLS: IconName[] = ['pen', 'highlighter', 'rect', 'text', 'eraser', 'clear'];

export function Swatches({ colours, chosen }: { colours: string[]; chosen: string }) {
  return <ChoiceRow className="swatches" value={chosen} onChange={nothing} options={colours.map(swatch)} />;
}

export function Toggle({ label, on, disabled }: { label: string; on: boolean; disabled?: boolean }) {
  return (
    <Button variant="ghost" on={on} aria-pressed={on} disabled={disabled}>
      {label}
      <ToggleState on={on} />
    </Button>
  );
}
