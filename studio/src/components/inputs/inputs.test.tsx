/*
 * Renders the inputs in a browser and checks what their owners receive, and when. Many tests pass
 * a spy as the commit function, type, end the edit with Enter and compare the whole list of calls,
 * so a doubled commit fails as well as a missing one. `Kept` or a small local owner passes the
 * committed value back where the field must go on from it. Reading and writing colours are checked
 * as plain function calls.
 */
import { type ReactNode, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { cdp, page, userEvent } from 'vitest/browser';
import { ColorPickerInput } from './ColorPickerInput.tsx';
import { parseToRgba, rgbaToCss } from './colors.ts';
import { DebouncedNumberField, DebouncedTextField } from './DebouncedFields.tsx';
import { SearchField } from './SearchField.tsx';
import { SliderInput } from './SliderInput.tsx';
import { UnityDurationInput } from './UnityDurationInput.tsx';

/**
 * In a .tsx file the comma after `Value` keeps the type parameter from being read as a tag.
 */
const spy = <Value,>() => vi.fn<(value: Value) => void>();

interface KeptProps {
  value: number;
  onChange: (value: number) => void;
  children: (value: number, change: (value: number) => void) => ReactNode;
}

/** An owner that keeps what it is given. From any other one, a field soon takes back the value of before. */
function Kept({ value: first, onChange, children }: KeptProps) {
  const [value, keep] = useState(first);
  return children(value, (next) => {
    onChange(next);
    keep(next);
  });
}
const PAUSE = 40;

test('a text is committed once: after a pause, on Enter, or when the field goes away', async () => {
  const onCommit = spy<string>();
  const field = (value: string) => <DebouncedTextField value={value} onCommit={onCommit} debounceMs={PAUSE} />;
  const screen = await render(field(''));
  const box = screen.getByRole('textbox');
  await box.fill('雨夜');
  await expect.poll(() => onCommit.mock.calls).toEqual([['雨夜']]);
  await box.fill('雨夜！');
  await userEvent.keyboard('{Enter}');
  await expect.element(box).not.toHaveFocus();
  // Needs no polling: the blur flushes the waiting commit, so it has run by the time the focus is
  // gone.
  expect(onCommit).toHaveBeenLastCalledWith('雨夜！');

  await box.fill('海');
  // Removal follows the typing directly, so the clean-up in `useTrailingCommit` has to commit the
  // text.
  await screen.unmount();
  expect(onCommit.mock.calls).toEqual([['雨夜'], ['雨夜！'], ['海']]);
});

test('an outside value waits until the author has stopped typing, and a late commit goes to its own record', async () => {
  const onRain = spy<string>();
  const onSea = spy<string>();
  const screen = await render(<DebouncedTextField value="雨" onCommit={onRain} />);
  const box = screen.getByRole('textbox');
  // The next record arrives before the commit, however busy the machine is.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Only the timeouts are faked. `performance.now`, which the typing guard reads, goes on in real
  // time.
  await box.fill('雨夜');
  await screen.rerender(<DebouncedTextField value="海" onCommit={onSea} />);
  await expect.element(box).toHaveValue('雨夜');
  expect(onRain).not.toHaveBeenCalled();
  // `vi.waitFor` moves the fake timers on while it polls. First the pause ends and commits to the
  // old record, then the guard runs out and the new value shows.
  await vi.waitFor(() => expect(box.element()).toHaveValue('海'));
  expect(onRain.mock.calls).toEqual([['雨夜']]);
  expect(onSea).not.toHaveBeenCalled();
});

/**
 * Lets one test body run with both the buffered field and the search field.
 */
type TypedField = (props: { onText: (text: string) => void }) => ReactNode;

test.each<[string, TypedField]>([
  ['committed', ({ onText }) => <DebouncedTextField value="" onCommit={onText} debounceMs={PAUSE} />],
  [
    'searched for',
    function Search({ onText }) {
      // The search field shows its owner's text once a word is complete, so this owner has to keep
      // it.
      const [query, setQuery] = useState('');
      const search = (text: string) => {
        onText(text);
        setQuery(text);
      };
      return <SearchField placeholder="搜索" value={query} onChange={search} />;
    },
  ],
])('letters that an input method is composing are not %s', async (_, TypedField) => {
  const onText = spy<string>();
  const screen = await render(<TypedField onText={onText} />);
  const box = screen.getByRole('textbox');
  await box.click();
  // The DevTools protocol can drive a real composition. The cast declares the one method used
  // here.
  const keyboard = cdp() as { send: (command: string, values: object) => Promise<unknown> };
  for (const text of ['h', "hai'an"]) {
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    // Twice the pause, 80 ms, so a timer started by mistake would have fired before the checks.
    await new Promise((resolve) => setTimeout(resolve, 2 * PAUSE));
    await expect.element(box).toHaveValue(text);
  }
  expect(onText).not.toHaveBeenCalled();
  // Accepts the word and so ends the composition. Only this text may reach the owner, and only
  // once.
  await keyboard.send('Input.insertText', { text: '海岸' });
  await expect.poll(() => onText.mock.calls).toEqual([['海岸']]);
  await expect.element(box).toHaveValue('海岸');
});

test('a field shows again what its owner kept, once the author has left it', async () => {
  // This owner ignores the commit, so no prop changes. The field has to bring back "2" by itself,
  // which it does when the guard of 1000 ms after the commit is over.
  const screen = await render(<DebouncedTextField value="2" onCommit={() => {}} debounceMs={PAUSE} />);
  const box = screen.getByRole('textbox');
  await box.fill('0');
  await userEvent.keyboard('{Enter}');
  await expect.element(box).toHaveValue('2');
});

test('what the owner makes of a number waits until the field is left, so that the author can type on', async () => {
  function Turn() {
    const [degrees, setDegrees] = useState(0);
    // Turns -4 into 356 and -45 into 315, so the owner's value differs from the typed one.
    return <DebouncedNumberField value={degrees} onCommit={(typed) => setDegrees((typed + 360) % 360)} />;
  }
  const screen = await render(<Turn />);
  const box = screen.getByRole('spinbutton');
  await box.fill('-4');
  // Long enough for the 300 ms pause and the 1000 ms guard to end. The owner holds 356 by now, but
  // the field must still show -4, or the 5 would be added to the wrong number.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  await userEvent.keyboard('5');
  await expect.element(box).toHaveValue(-45);
  await userEvent.keyboard('{Enter}');
  await expect.element(box).toHaveValue(315);
});

// The first number is limited to the maximum. An empty text gives no value without `allowEmpty`,
// and "12.0" equals the 12 already held, so neither commits.
test.each([
  ['500', 100, '100'],
  ['', undefined, '12'],
  ['12.0', undefined, '12'],
])('the number "%s" commits %s and shows %s', async (typed, committed, shown) => {
  const onCommit = spy<number>();
  const screen = await render(
    <Kept value={12} onChange={onCommit}>
      {(value, change) => <DebouncedNumberField value={value} max={100} onCommit={change} />}
    </Kept>,
  );
  const box = screen.getByRole('spinbutton');
  await box.fill(typed);
  await userEvent.keyboard('{Enter}');
  await expect.element(box).toHaveValue(Number(shown));
  expect(onCommit.mock.calls).toEqual(committed === undefined ? [] : [[committed]]);
});

test('the wide digits and points of an input method count', async () => {
  const onChange = spy<number>();
  // The infinite pause keeps the number field from committing a half-typed number, so both fields
  // commit only on Enter.
  const screen = await render(
    <>
      <UnityDurationInput value={1} onChange={onChange} />
      <DebouncedNumberField value={1} debounceMs={Infinity} onCommit={onChange} />
    </>,
  );
  for (const role of ['textbox', 'spinbutton'] as const) {
    await screen.getByRole(role).click();
    // Selecting everything first makes the typed text replace the 1. The duration field converts
    // the wide point when it reads its draft, the number field already while it is typed.
    await userEvent.keyboard('{Control>}a{/Control}２。５{Enter}');
  }
  expect(onChange.mock.calls).toEqual([[2.5], [2.5]]);
});

test('a number that may be absent is emptied once', async () => {
  const onCommit = spy<number | null>();
  const field = (value: number | null) => <DebouncedNumberField allowEmpty value={value} onCommit={onCommit} />;
  const screen = await render(field(12));
  // The second round empties a field that is already null, which must not commit null again.
  for (const key of ['{Enter}', '{Enter}']) {
    await screen.getByRole('spinbutton').fill('');
    await userEvent.keyboard(key);
    await screen.rerender(field(null));
  }
  expect(onCommit.mock.calls).toEqual([[null]]);
});

// "e" and "-" pass the typing filter but form no number. The browser then reports bad input, which
// keeps the empty text from being committed as null. The letters of "abc" are stopped before they
// can replace the selection.
test.each(['abc', 'e', '-'])('%s typed over a number that may be absent leaves it as it was', async (typed) => {
  const onCommit = spy<number | null>();
  const screen = await render(<DebouncedNumberField allowEmpty value={2.5} onCommit={onCommit} />);
  await screen.getByRole('spinbutton').click();
  await userEvent.keyboard(`{Control>}a{/Control}${typed}{Tab}`);
  await expect.element(screen.getByRole('spinbutton')).toHaveValue(2.5);
  expect(onCommit).not.toHaveBeenCalled();
});

test('slider and number field show the same share in percent', async () => {
  const onChange = spy<number>();
  const screen = await render(
    <Kept value={0.456} onChange={onChange}>
      {(value, change) => <SliderInput value={value} isPercentage onChange={change} />}
    </Kept>,
  );
  const slider = screen.getByRole('slider');
  const box = screen.getByRole('spinbutton');
  // 0.456 * 100 is rounded to 46.
  await expect.element(box).toHaveValue(46);
  await slider.fill('50');
  await expect.element(box).toHaveValue(50);
  await expect.poll(() => onChange.mock.calls).toEqual([[0.5]]);
  // The number field limits 300 to 100, which the slider shows and the owner receives as the share
  // 1.
  await box.fill('300');
  await userEvent.keyboard('{Enter}');
  await expect.element(slider).toHaveValue('100');
  expect(onChange).toHaveBeenLastCalledWith(1);
});

// A wrong number of digits gives black, as does an unknown word. Alpha 2 is limited to 1 while red
// stays 300, since reading limits only the alpha. " Red " and the hsla text take the way through
// the browser.
test.each([
  ['#abc', { r: 170, g: 187, b: 204, a: 1 }],
  ['#ff000080', { r: 255, g: 0, b: 0, a: 128 / 255 }],
  ['#12345', { r: 0, g: 0, b: 0, a: 1 }],
  ['rgba(300, 0, 0, 2)', { r: 300, g: 0, b: 0, a: 1 }],
  [' Red ', { r: 255, g: 0, b: 0, a: 1 }],
  ['hsla(0, 100%, 50%, 0.5)', { r: 255, g: 0, b: 0, a: 0.5 }],
  ['', { r: 0, g: 0, b: 0, a: 0 }],
  ['no colour', { r: 0, g: 0, b: 0, a: 1 }],
])('reads the colour "%s"', (text, color) => {
  expect(parseToRgba(text)).toEqual(color);
});

// The hex notation limits blue from 300 to 255, while the rgba notation only rounds 12.4 to 12.
test.each([
  [{ r: 255, g: 0, b: 0, a: 0.004 }, 'transparent'],
  [{ r: 255, g: 0, b: 300, a: 0.999 }, '#ff00ff'],
  [{ r: 12.4, g: 0, b: 0, a: 0.5 }, 'rgba(12, 0, 0, 0.5)'],
])('writes %o', (color, text) => {
  expect(rgbaToCss(color)).toBe(text);
});

test('a colour is committed as typed, and at the latest when the panel closes', async () => {
  const onChange = spy<string>();
  function Owner() {
    const [color, setColor] = useState('#ffffff');
    // A pause of 60 seconds outlasts the test, so the timer can't be what commits "red".
    return (
      <ColorPickerInput
        value={color}
        debounceMs={60_000}
        onChange={(next) => {
          onChange(next);
          setColor(next);
        }}
      />
    );
  }
  const screen = await render(<Owner />);
  await screen.getByTitle('#ffffff').click();
  await page.getByRole('textbox').fill('red');
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument();
  // Finding the button by the title "red" also shows that the owner's new value came back to it.
  await screen.getByTitle('red').click();
  await page.getByRole('button', { name: '成功绿' }).click();
  await expect.element(page.getByRole('textbox')).toHaveValue('#30d158');
  // The name is passed on as typed and not as hex.
  expect(onChange.mock.calls).toEqual([['red'], ['#30d158']]);
});
