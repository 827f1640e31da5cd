import { expect, test } from 'vitest';
import { createSerialQueue } from '../core/serial-queue';
import { createRecordKeeper } from './record-keeper';

type Film = { title: string; strokes: string[]; notes: string };

/** Simulates a main process with one record. Each save waits until the test accepts or refuses it. */
function openStore() {
  const stored: Film = { title: 'Tour', strokes: [], notes: 'start' };
  const saves: { value: unknown; answer: (works?: boolean) => Promise<void> }[] = [];
  const inTurn = createSerialQueue();
  const rest = () => new Promise((later) => setTimeout(later));
  const save =
    <Part extends keyof Film>(part: Part) =>
    (value: Film[Part]) =>
      new Promise<Partial<Film>>((saved, refused) => {
        const answer = async (works = true) => {
          if (works) stored[part] = value;
          if (works) saved({});
          else refused(new Error('The disk is full.'));
          await rest();
        };
        saves.push({ value, answer });
      });
  const openPage = (first: Film = { ...stored }) => {
    const told: Film[] = [];
    const keeper = createRecordKeeper<Film>(first, {
      parts: {
        strokes: { save: save('strokes') },
        notes: { read: async () => stored.notes, save: save('notes') },
      },
      readAll: async () => ({ ...stored }),
      inTurn,
      onStored: (film) => told.push(film),
    });
    const draw = (stroke: string) => keeper.change('strokes', (strokes) => [...strokes, stroke]);
    return { keeper, draw, told };
  };
  return { stored, saves, openPage, rest };
}

test('builds quick changes on each other, and only drops what could not be saved', async () => {
  const { saves, openPage, rest } = openStore();
  const { keeper, draw, told } = openPage();
  const first = draw('a');
  await rest();
  const others = [draw('b'), draw('c')];
  expect(keeper.shown().strokes).toEqual(['a', 'b', 'c']);
  await saves[0]?.answer(false); // The next save includes this stroke.
  expect(keeper.shown().strokes).toEqual(['a', 'b', 'c']);
  await saves[1]?.answer();
  await Promise.all([first, ...others]);
  expect(saves.map(({ value }) => value)).toEqual([['a'], ['a', 'b', 'c']]);
  expect(told).toMatchObject([{ strokes: ['a', 'b', 'c'] }]);

  const lost = expect(draw('d')).rejects.toThrow('The disk is full.');
  await rest();
  await saves[2]?.answer(false);
  await lost;
  expect(keeper.shown().strokes).toEqual(['a', 'b', 'c']);
});

test('applies a change of a text to what others have written meanwhile', async () => {
  const { stored, saves, openPage, rest } = openStore();
  const { keeper } = openPage();
  stored.notes = 'start and a summary';
  void keeper.change('notes', (notes) => `${notes}, noted`);
  expect(keeper.shown().notes).toBe('start, noted');
  await rest();
  await saves[0]?.answer();
  expect(keeper.shown().notes).toBe('start and a summary, noted');
});

test('keeps a change when an older version of the record arrives', async () => {
  const { stored, saves, openPage, rest } = openStore();
  const { keeper, draw } = openPage();
  const readEarly = { ...stored, title: 'A tour' };
  void draw('a');
  await rest();
  await saves[0]?.answer();
  stored.title = readEarly.title;
  const reading = keeper.arrive(readEarly);
  expect(keeper.shown()).toMatchObject({ title: 'A tour', strokes: ['a'] });
  await reading;
  expect(keeper.shown()).toMatchObject({ title: 'A tour', strokes: ['a'] });
});

test('continues from the saved state if a page opens while the previous one is still saving', async () => {
  const { stored, saves, openPage, rest } = openStore();
  const listed = { ...stored };
  void openPage().draw('a');
  await rest();
  const { keeper, draw } = openPage(listed);
  const opening = keeper.refresh();
  void draw('b');
  expect(keeper.shown().strokes).toEqual(['b']);
  await saves[0]?.answer();
  await opening;
  await rest();
  await saves[1]?.answer();
  expect(stored.strokes).toEqual(['a', 'b']);
  expect(keeper.shown().strokes).toEqual(['a', 'b']);
});
