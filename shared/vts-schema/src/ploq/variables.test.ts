/*
 * Feeds raw objects through the variables-file schemas and checks what comes out. Plain `parse`
 * covers defaults and the conversion of older shapes; `salvageParse` covers files with unreadable
 * parts, whose rest has to survive.
 */
import { expect, test } from 'vitest';
import { salvageParse } from '../normalizers/schemaSalvage.ts';
import { PloqPropSchema, PloqVariableSchema, PloqVariablesFileSchema } from './variables.ts';

test('an empty file has the star map of a new work; a stored star map keeps its own empty name', () => {
  const { starMap, ...file } = PloqVariablesFileSchema.parse({ importantInfo: [], props: [] });
  expect(file).toEqual({ importantInfo: [], props: [] });
  expect(starMap).toMatchObject({ name: '探索进度', visible: true, width: 30, height: 30, buttonMode: 'icon' });
  expect(starMap.presentation).toMatchObject({ beadGap: 40, chartStyle: 'scroll', nodePositions: {}, lanes: [] });
  // `prefault` stands in only for an absent `starMap`, so this empty object is parsed as it is and
  // does not get the name 探索进度.
  const stored = PloqVariablesFileSchema.parse({ importantInfo: [], props: [], starMap: {} });
  expect(stored.starMap).toEqual({ ...starMap, name: '' });
  const older = PloqVariablesFileSchema.parse({ ...file, starMap: { orientation: 'vertical', presentation: {} } });
  expect(older.starMap.presentation.orientation).toBe('vertical');
});

test('variables of older works get today’s names and typed values', () => {
  const older = { name: 'hp', label: '体力', defaultValue: ' 5 ', type: 'number' };
  // `Number(' 5 ')` ignores the spaces and gives 5. `toEqual` also proves that `label`,
  // `defaultValue` and `type` are gone from the result.
  expect(PloqVariableSchema.parse(older)).toEqual({
    name: 'hp',
    displayName: '体力',
    initialValue: 5,
    description: '',
    iconAssetId: '',
  });
  // The current field names win over the old ones, and `false` is not text, so the type `number`
  // leaves it alone.
  const both = { ...older, displayName: '生命', initialValue: false };
  expect(PloqVariableSchema.parse(both)).toMatchObject({ displayName: '生命', initialValue: false });

  const read = (type: string, initialValue: string) =>
    PloqVariableSchema.parse({ name: 'v', displayName: 'V', type, initialValue }).initialValue;
  // `Number('')` is 0, which is finite, so empty text becomes 0, while '5 kg' gives NaN and stays
  // text.
  expect(read('number', '')).toBe(0);
  expect(read('number', '5 kg')).toBe('5 kg');
  expect(read('boolean', 'false')).toBe(false);
  expect(read('boolean', 'FALSE')).toBe('FALSE');
  expect(read('string', '5')).toBe('5');
});

test('what a newer version wrote costs one prop or one setting, not the file', () => {
  const prop = { id: 'key', name: '钥匙', defaultValue: false };
  const result = salvageParse(PloqVariablesFileSchema, {
    importantInfo: [],
    props: [{ ...prop, category: 'hologram' }, prop],
    changeToastDefaults: { side: 'top', durationMs: '9000' },
    starMap: {
      lineType: 'spiral',
      dotWidth: 2,
      lockedFilterGrayscale: 0.5,
      presentation: { beadGap: 200, regions: [{ id: 'r', title: 'R' }] },
    },
  });
  if (!result.success) throw new Error('unreadable');
  expect(result.data.props).toEqual([PloqPropSchema.parse(prop)]);
  // `top` is no valid side and gives way to the default, while '9000' is read as a number and cut
  // to the maximum of 8000.
  expect(result.data.changeToastDefaults).toMatchObject({ side: 'right', durationMs: 8000 });
  expect(result.data.starMap).toMatchObject({ lineType: 'straight', dotWidth: 4, lockedFilterGrayscale: 0.5 });
  expect(result.data.starMap.presentation).toMatchObject({ beadGap: 40, regions: [] });
});
