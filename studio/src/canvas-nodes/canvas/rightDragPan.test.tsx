/*
 * Plays scripted mouse events on a small page and checks which elements still receive a
 * `contextmenu` event. The guards listen on the window in the capture phase and the recorder on
 * the body, so a menu that they stop is never recorded, while one that they send again later is.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installRightDragPanGuards } from './rightDragPan.ts';

const menus: string[] = [];
let uninstall: () => void;

beforeEach(() => {
  // Lets a `wait` step run out the guards' timeout without real waiting.
  vi.useFakeTimers();
  document.body.innerHTML =
    '<div id="canvas" data-right-drag-pan-zone="true"><i id="card"></i></div><div id="panel"></div>';
  document.body.oncontextmenu = ({ target }) => void menus.push((target as Element).id);
  uninstall = installRightDragPanGuards();
});

afterEach(() => {
  uninstall();
  document.body.oncontextmenu = null;
  document.body.replaceChildren();
  vi.useRealTimers();
});

/** Each step is an event, where it happens and how far to the right. */
function act(steps: string): string[] {
  // Emptied in place, since the recorder keeps pushing to this same array; for the same reason a
  // copy is returned.
  menus.length = 0;
  for (const step of steps.split(', ')) {
    // For `wait`, the second word is a time in milliseconds and not an element.
    const [type = '', id = '', x = '0'] = step.split(' ');
    if (type === 'wait') vi.advanceTimersByTime(Number(id));
    else {
      const options = { bubbles: true, cancelable: true, button: type === 'left' ? 0 : 2, clientX: Number(x) };
      const name = { down: 'mousedown', left: 'mousedown', move: 'mousemove', up: 'mouseup', menu: 'contextmenu' }[
        type
      ]!;
      document.getElementById(id)!.dispatchEvent(new MouseEvent(name, options));
    }
  }
  return [...menus];
}

// Moves of 4 and 5 pixels lie on either side of the click tolerance, and 501 ms is just past the
// 500 ms for which a menu is suppressed.
test.each([
  ['a click', 'down card, up card, menu card', ['card']],
  ['a click with a shaky hand', 'down card, move card 4, up card 4, menu card', ['card']],
  ['a drag', 'down card, move card 5, up card 5, menu card', []],
  ['the click after a drag', 'down card, move card 5, up card 5, menu card, menu card', ['card']],
  ['a drag whose menu never came', 'down card, move card 5, up card 5, wait 501, menu card', ['card']],
  ['a release outside', 'down card, up panel, menu panel', []],
  ['another button after a drag', 'down card, move card 5, up card 5, left card, menu card', ['card']],
  ['a click where the menu comes with the press', 'down card, menu card, up card', ['card']],
  ['a drag where the menu comes with the press', 'down card, menu card, move card 5, up card 5', []],
  [
    'the click after such a drag',
    'down card, menu card, move card 5, up card 5, down card, menu card, up card',
    ['card'],
  ],
  ['a click elsewhere', 'down panel, menu panel, up panel', ['panel']],
])('%s', (_, steps, expected) => expect(act(steps)).toEqual(expected));
