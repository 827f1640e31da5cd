import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { Button, ChoiceRow, ConfirmDialog, Icon, IconButton } from '.';

const nothing = () => {};

test('an icon button is named, explains itself and joins its classes by single spaces', () => {
  const button = renderToStaticMarkup(<IconButton label="Sync" name="export" variant="bare" on className="wide" />);
  expect(button).toMatch(/^<button type="button" class="icon-btn bare on wide" aria-label="Sync" title="Sync"><svg/);
  expect(renderToStaticMarkup(<IconButton label="Shots">3</IconButton>)).not.toContain('<svg');
  const unknown = renderToStaticMarkup(<Icon name={'nowhere' as 'play'} label="Gone" />);
  expect(unknown).toContain('<title>Gone</title><path d=""></path>');
});

test('a button submits a form only when it says so', () => {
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
])('the chosen option of %s tells its state', (_, roles, state) => {
  const options = [{ value: 'a', label: 'A', className: 'first' }];
  const row = renderToStaticMarkup(<ChoiceRow value="a" options={options} onChange={nothing} {...roles} />);
  expect(row).toContain(`<button type="button" class="first on" ${state}>A</button>`);
});

test('the role of a grouped row lies on the group, and a name without a role is left out', () => {
  const row = (role?: string) =>
    renderToStaticMarkup(
      <ChoiceRow value="" options={[]} onChange={nothing} group leading="Speed" role={role} aria-label="Zoom speed" />,
    );
  expect(row('radiogroup')).toBe(
    '<div class="choice-row">Speed<div class="choice-group" role="radiogroup" aria-label="Zoom speed"></div></div>',
  );
  expect(row()).not.toContain('Zoom speed');
});

test('a confirmation without texts still asks', () => {
  const dialog = renderToStaticMarkup(<ConfirmDialog onConfirm={nothing} onCancel={nothing} />);
  expect(dialog.replace(/<[^>]+>/g, '|').replace(/\|+/g, '|')).toBe('|Are you sure?|OK|Cancel|');
});
