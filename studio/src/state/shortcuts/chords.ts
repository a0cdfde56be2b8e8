/**
 * A chord is one text such as "Primary+Shift+Z", the same on every platform: "Primary" is the Command key on macOS and
 * the Control key elsewhere. Keys are named by their position on the keyboard, so the keyboard layout doesn't matter.
 */
const platform = globalThis.navigator?.platform || globalThis.navigator?.userAgent || '';
export const IS_MAC = /Mac|iPhone|iPad/i.test(platform);

const MODIFIER_ORDER = ['Primary', 'Ctrl', 'Alt', 'Shift'];
const MAC_MODIFIER_ORDER = ['Ctrl', 'Alt', 'Shift', 'Primary'];
const MAC_SYMBOL: Record<string, string> = { Primary: '⌘', Ctrl: '⌃', Alt: '⌥', Shift: '⇧' };

const KEY_LABEL: Record<string, string> = {
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
  Escape: 'Esc',
  Backspace: '⌫',
  Enter: '↵',
  Tab: '⇥',
};

const MODIFIER_KEYS = new Set(['Shift', 'Control', 'Alt', 'Meta', 'CapsLock']);

const KEY_BY_CODE = new Map([
  ['Equal', '='],
  ['Minus', '-'],
  ['Slash', '/'],
  ['Backslash', '\\'],
  ['BracketLeft', '['],
  ['BracketRight', ']'],
  ['Semicolon', ';'],
  ['Quote', "'"],
  ['Comma', ','],
  ['Period', '.'],
  ['Backquote', '`'],
  ['NumpadEnter', 'Enter'],
  ['NumpadAdd', '='],
  ['NumpadSubtract', '-'],
]);
/** Keys whose code is also their name. */
const NAMED_KEY =
  /^(?:F(?:[1-9]|1\d|2[0-4])|Space|Enter|Escape|Backspace|Delete|Tab|Home|End|Page(?:Up|Down)|Arrow(?:Up|Down|Left|Right))$/;

type KeyPress = Pick<KeyboardEvent, 'code' | 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

function codeToKeyName(code: string): string | undefined {
  const [, letter, digit, keypadDigit] = /^(?:Key([A-Z])|Digit(\d)|Numpad(\d))$/.exec(code) ?? [];
  return letter ?? digit ?? (keypadDigit && `Num${keypadDigit}`) ?? KEY_BY_CODE.get(code) ?? NAMED_KEY.exec(code)?.[0];
}

const isModifierOnlyEvent = ({ key }: Pick<KeyboardEvent, 'key'>): boolean => MODIFIER_KEYS.has(key);

/** Returns the chord of a key press; null while only modifiers are held. */
export function chordFromEvent(event: KeyPress, isMac = IS_MAC): string | null {
  if (isModifierOnlyEvent(event)) return null;
  const key = codeToKeyName(event.code) ?? upperCaseLetter(event.key);
  if (!key) return null;
  const modifiers = [
    (isMac ? event.metaKey : event.ctrlKey) && 'Primary',
    isMac && event.ctrlKey && 'Ctrl',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
  ];
  return [...modifiers.filter(Boolean), key].join('+');
}

/** Brings a chord's text into its standard form. Returns null if the text isn't a chord. */
export function normalizeChord(text: string): string | null {
  const modifiers = new Set<string>();
  const keys: string[] = [];
  for (const part of text.split('+').map((piece) => piece.trim())) {
    const modifier = MODIFIER_ORDER.find((name) => name.toLowerCase() === part.toLowerCase());
    if (modifier) modifiers.add(modifier);
    else if (part) keys.push(upperCaseLetter(part));
  }
  if (keys.length !== 1) return null;
  return [...MODIFIER_ORDER.filter((name) => modifiers.has(name)), ...keys].join('+');
}

/** Writes a chord as the platform's menus do: "⇧⌘Z" or "Ctrl + Shift + Z". */
export function formatChord(chord: string, isMac = IS_MAC): string {
  const modifiers = chord.split('+').filter(Boolean);
  const key = modifiers.pop() ?? '';
  const label = key === 'Delete' ? (isMac ? '⌦' : 'Del') : (KEY_LABEL[key] ?? key);
  if (!isMac) return [...modifiers.map((name) => (name === 'Primary' ? 'Ctrl' : name)), label].join(' + ');
  const symbols = MAC_MODIFIER_ORDER.filter((name) => modifiers.includes(name)).map((name) => MAC_SYMBOL[name]);
  return symbols.join('') + label;
}

const upperCaseLetter = (key: string): string => (key.length === 1 ? key.toUpperCase() : key);
