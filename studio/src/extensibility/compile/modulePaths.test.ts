/*
 * Checks the small pure helpers that the compilers share: splitting of paths and package names,
 * component marks, the dependency lock, and the readers that move a cursor through text.
 */
import { expect, test } from 'vitest';
import { PLAYER_FRAMEWORK_INPUT_RE } from './bundleGuards.ts';
import { dependencyLockHash } from './dependencyLock.ts';
import { dirname, packageNameOf, scopeId } from './modulePaths.ts';
import { readNumber, readWord } from './schemaReader.ts';

test('a component’s mark depends on its identity alone', () => {
  expect(scopeId('')).toBe('data-v-ext-811c9dc5');
  // The hash is made unsigned before it is printed, since `Math.imul` can give a negative number.
  expect(scopeId('abc')).toBe('data-v-ext-1a47e90b');
});

test('paths and imports are split', () => {
  // Without a slash `lastIndexOf` gives -1, which is raised to 0. Otherwise "a.ts" would give
  // "a.t".
  expect([dirname('a.ts'), dirname('src/views/a.ts')]).toEqual(['', 'src/views']);
  expect(packageNameOf('@scope/pkg/sub/file')).toEqual({ name: '@scope/pkg', subpath: 'sub/file' });
  expect(packageNameOf('pkg')).toEqual({ name: 'pkg', subpath: '' });
  // "vuex" only begins like the framework's name, and "src/vue" isn't below `node_modules`, so
  // neither may match.
  const inputs = ['node_modules/vue', 'a/node_modules/@vue/shared/x.js', 'node_modules/vuex/x.js', 'src/vue/x.js'];
  expect(inputs.map((path) => PLAYER_FRAMEWORK_INPUT_RE.test(path))).toEqual([true, true, false, false]);
});

test('the lock is the same in whatever order packages are declared', () => {
  // No version is given for `b`, so it is locked as "unresolved".
  const lock = dependencyLockHash({ a: '1', b: '2' }, { a: '1.0.0' });
  expect(lock).toMatch(/^[\da-f]{64}$/);
  expect(dependencyLockHash({ b: '2', a: '1' }, { a: '1.0.0' })).toBe(lock);
  expect(dependencyLockHash({ b: '2', a: '1' }, { a: '1.0.1' })).not.toBe(lock);
});

// The last column is where the cursor stops. An exponent needs a digit, so "1.5e" reads 1.5 and
// leaves the "e" at index 3.
test.each([
  ['0x1F,', 31, 4],
  ['-2.5e3', -2500, 6],
  ['-0x10', -16, 5],
  ['1.5e', 1.5, 3],
])('the number "%s" reads %f', (text, value, index) => {
  const cursor = { text, index: 0 };
  expect(readNumber(cursor)).toBe(value);
  expect(cursor.index).toBe(index);
});

test('what is no number or word stays unread', () => {
  const cursor = { text: 'size: -x', index: 0 };
  expect([readWord(cursor), cursor.index]).toEqual(['size', 4]);
  // Index 6 is the minus sign. It can't begin a word, and no digit follows it.
  cursor.index = 6;
  expect([readWord(cursor), cursor.index]).toEqual(['', 6]);
  expect(() => readNumber(cursor)).toThrow('CONFIG_SCHEMA_INVALID: configSchema 数字字面量不合法：-x');
});
