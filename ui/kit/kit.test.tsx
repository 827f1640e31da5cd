import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { Button, ChoiceRow, ConfirmDialog, Icon, IconButton } from '.';

const nothing = () => {};

test('gives an icon button a name and a tooltip, and joins its classes with single spaces', () => {
  const button = renderToStaticMarkup(<IconButton label="Sync" name="export" variant="bare" on className="wide" />);
  expect(button).toMatch(/^<button type="button" class="icon-btn bare on wide" aria-label="Sync" title="Sync"><svg/);
  expect(renderToStaticMarkup(<IconButton label="Shots">3</IconButton>)).not.toContain('<svg');
  const unknown = renderToStaticMarkup(<Icon name={'nowhere' as 'play'} label="Gone" />);
  expect(unknown).toContain('<title>Gone</title><path d=""></path>');
});

test('submits a form only with a button of the type "submit"', () => {
  expect(renderToStaticMarkup(<Button variant="link">Skip</Button>)).toBe(
    '<button type="button" class="link-btn">Skip</button>',
  );
  expect(renderToStaticMarkup(<Button type="submit">Send</Button>)).toContain('type="submit"');
});

test.each([
  ['a tab bar', { role: 'tablist', optionRole: 'tab' }, 'role="tab" aria-selected="true"'],
  ['a radio group', { role: 'radiogroup', optionRole: 'radio' }, 'aria-pressed="true"'],
  ['a plain row', {}, 'aria-pressed="true"'],
  ['any other role', { role: 'listbox', optionRole: 'option' }, 'role="option"'],
])('marks the selected option of %s', (_, roles, state) => {
  const options = [{ value: 'a', label: 'A', className: 'first' }];
  const row = renderToStaticMarkup(<ChoiceRow value="a" options={options} onChange={nothing} {...roles} />);
  expect(row).toContain(`<button type="button" class="first on" ${state}>A</button>`);
});

test('puts the role of a grouped row on the group, and leaves out a name without a role', () => {
  const row = (role?: string) =>
    renderToStaticMarkup(
      <ChoiceRow value="" options={[]} onChange={nothing} group leading="Speed" role={role} aria-label="Zoom speed" />,
    );
  expect(row('radiogroup')).toBe(
    '<div class="choice-row">Speed<div class="choice-group" role="radiogroup" aria-label="Zoom speed"></div></div>',
  );
  expect(row()).not.toContain('Zoom speed');
});

test('asks a default question if a confirmation has no texts', () => {
  const dialog = renderToStaticMarkup(<ConfirmDialog onConfirm={nothing} onCancel={nothing} />);
  expect(dialog.replace(/<[^>]+>/g, '|').replace(/\|+/g, '|')).toBe('|Are you sure?|OK|Cancel|');
});
