/*
 * Compares the Chinese and English dictionaries with each other, then tries names built from their
 * texts on `isMadeName`. Both tests load the real dictionaries, so editing a text in one language
 * alone can make them fail. The nested tables are first flattened, so that keys compare as plain
 * strings.
 */
import { expect, test } from 'vitest';
import { isMadeName } from '#schema';
import { type Dictionary, loadDictionary } from './dictionaries.ts';
import { interpolate, lookup } from './language.tsx';
import './workbenchTexts.ts';

/**
 * `prefix` carries the path down: `{ common: { cancel: '取消' } }` gives the key `common.cancel`.
 */
function texts(table: Dictionary, prefix = ''): Map<string, unknown> {
  const pairs = Object.entries(table).flatMap(([segment, entry]): [string, unknown][] =>
    typeof entry === 'object' ? [...texts(entry, `${prefix}${segment}.`)] : [[prefix + segment, entry]],
  );
  return new Map(pairs);
}

/**
 * Sorted, since word order differs between languages. Repeats stay, so a placeholder used twice
 * must occur twice in the other language.
 */
const placeholders = (text: unknown) => (String(text).match(/\{\w+\}/g) ?? []).toSorted();

test('both languages hold the same keys, with the same placeholders and no empty text', async () => {
  const [chinese, english] = [texts(await loadDictionary('zh')), texts(await loadDictionary('en'))];
  expect([...english.keys()].toSorted()).toEqual([...chinese.keys()].toSorted());

  const faulty = [...chinese].filter(([key, text]) => {
    const pair = [text, english.get(key)];
    // A key needs two to four segments, so a text at the top level is faulty.
    return (
      !/^[A-Za-z_]\w*(\.[A-Za-z_]\w*){1,3}$/.test(key) ||
      pair.some((one) => typeof one !== 'string' || one === '') ||
      placeholders(pair[0]).join() !== placeholders(pair[1]).join()
    );
  });
  expect(faulty).toEqual([]);
});

test('viewers are shown none of the names that the studio makes up in either language', async () => {
  const keys = ['canvas.new.sticker', 'canvas.new.option', 'canvas.new.interaction', 'stage.behaviour.option'];
  for (const dictionary of [await loadDictionary('zh'), await loadDictionary('en')]) {
    // A missing key fails the test too: `interpolate` throws on undefined.
    const textOf = (key: string) => interpolate(lookup(dictionary, key)!, { n: 2, number: '1.1' });
    const { text, ...kinds } = dictionary.new_sticker as Record<string, string>;
    const names = [
      ...Object.values(kinds).map((kind) => `${kind} 2`),
      ...[...keys, 'inspector.interaction.new_branch_default_name'].map(textOf),
      ...['', ' 2'].map((number) => `红琴${textOf('canvas.copy_suffix')}${number}`),
    ];
    expect([text!, ...names].filter((name) => !isMadeName(name))).toEqual([]);
  }
});
