import { measureBridge } from './bridge';
import { measureCaptions } from './captions';
import { measureEncryption } from './encryption';
import { measureLibrary } from './library';
import type { Figure, Group } from './measure';
import { measureMeetings } from './meetings';
import { measureModel } from './model';
import { measureNotes } from './notes';
import { measureRecording } from './recording';
import { measureRest } from './rest';
import { measureSpeech } from './speech';
import { measureStart } from './start';

const GROUPS: Record<string, Group> = {
  start: measureStart,
  rest: measureRest,
  bridge: measureBridge,
  library: measureLibrary,
  encryption: measureEncryption,
  notes: measureNotes,
  model: measureModel,
  recording: measureRecording,
  speech: measureSpeech,
  captions: measureCaptions,
  meetings: measureMeetings,
};

function shown(value: number | undefined, unit: Figure['unit']): string {
  if (value === undefined) return '';
  if (unit === 'ms' && Math.abs(value) >= 10_000) return `${(value / 1000).toFixed(1)} s`;
  const digits = Math.abs(value) < 10 ? 2 : Math.abs(value) < 100 ? 1 : 0;
  return `${value.toFixed(digits)} ${unit}`;
}

/** Fixed widths of the columns, because the figures are printed group by group, but have to line up. */
const WIDTHS = [62, 10, 10, 6, 10];
const line = (cells: string[]) =>
  cells.map((cell, column) => cell[column ? 'padStart' : 'padEnd'](WIDTHS[column] ?? 0)).join('  ');

function lineOf({ name, ours, reference, unit, aim = '' }: Figure): string {
  const ratio = reference && reference >= 0.01 ? (ours / reference).toFixed(2) : '';
  return line([name, shown(ours, unit), shown(reference, unit), ratio, aim]);
}

async function run(parameters: string[]) {
  const [brief, hour] = [parameters.includes('--brief'), parameters.includes('--hour')];
  const wanted = parameters.filter((parameter) => !parameter.startsWith('--'));
  const unknown = wanted.find((name) => !Object.hasOwn(GROUPS, name));
  if (unknown) {
    console.error(`There is no group "${unknown}". The groups are: ${Object.keys(GROUPS).join(', ')}.`);
    return 1;
  }
  let failures = 0;
  console.log(line(['', 'Tavlo', 'reference', 'ratio', 'target']));
  for (const [name, measure] of Object.entries(GROUPS)) {
    if (wanted.length > 0 && !wanted.includes(name)) continue;
    console.log(`\n${name} …`);
    try {
      for (const figure of await measure({ brief, hour })) console.log(lineOf(figure));
    } catch (error) {
      failures += 1;
      console.error(`${name} could not be measured:`, error);
    }
  }
  return failures > 0 ? 1 : 0;
}

void run(process.argv.slice(2)).then((code) => process.exit(code));
