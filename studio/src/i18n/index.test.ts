import { expect, test } from 'vitest';
import { type Dictionary, loadDictionary } from './dictionaries.ts';
import './workbenchTexts.ts';

function texts(table: Dictionary, prefix = ''): Map<string, unknown> {
  const pairs = Object.entries(table).flatMap(([segment, entry]): [string, unknown][] =>
    typeof entry === 'object' ? [...texts(entry, `${prefix}${segment}.`)] : [[prefix + segment, entry]],
  );
  return new Map(pairs);
}

const placeholders = (text: unknown) => (String(text).match(/\{\w+\}/g) ?? []).toSorted();

test('both languages hold the same keys, with the same placeholders and no empty text', async () => {
  const [chinese, english] = [texts(await loadDictionary('zh')), texts(await loadDictionary('en'))];
  expect([...english.keys()].toSorted()).toEqual([...chinese.keys()].toSorted());

  const faulty = [...chinese].filter(([key, text]) => {
    const pair = [text, english.get(key)];
    return (
      !/^[A-Za-z_]\w*(\.[A-Za-z_]\w*){1,3}$/.test(key) ||
      pair.some((one) => typeof one !== 'string' || one === '') ||
      placeholders(pair[0]).join() !== placeholders(pair[1]).join()
    );
  });
  expect(faulty).toEqual([]);
});
