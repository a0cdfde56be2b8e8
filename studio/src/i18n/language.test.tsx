/*
 * Checks how dotted keys are looked up, how placeholders are filled, and how the provider's
 * language follows clicks, accounts and storage. The last test renders one button through the real
 * provider and switches accounts by rerendering it with other storage keys. The current language
 * is module state, so the cleanup after each test matters to the next.
 */
import { useMemo } from 'react';
import { afterEach, expect, test } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { I18nProvider, interpolate, joined, lookup, translate, useLanguage } from './language.tsx';

const keyOf = (user: string) => `language-of-${user}`;

afterEach(async () => {
  // Cleared first, because the provider reads its key while mounting and would find a stored `en`.
  localStorage.clear();
  // The page's language outlives a test: a last render in Chinese puts it back.
  await render(<I18nProvider storageKey={keyOf('local')}>{null}</I18nProvider>);
});

// A table, a path through a string and an empty key give undefined. `constructor` is inherited,
// not an own key, so the lookup stops there.
test.each([
  ['welcome.trash', undefined],
  ['common.cancel.more', undefined],
  ['', undefined],
  ['constructor.name', undefined],
  ['common.cancel', '取消'],
])('the key "%s" leads to %s', (key, text) => {
  expect(lookup({ common: { cancel: '取消' }, welcome: { trash: { title: '回收站' } } }, key)).toBe(text);
});

// Zero is filled in, but undefined and the inherited `toString` leave their placeholders. Filling
// is a single pass, so the `{b}` and `$&` that come from `a` stay literal.
test.each<[string, Parameters<typeof interpolate>[1], string]>([
  ['还有 {days} 天', undefined, '还有 {days} 天'],
  ['{days}、{days}、{toString}', { days: 0 }, '0、0、{toString}'],
  ['{a} {b}', { a: '{b} $&', b: undefined }, '{b} $& {b}'],
])('fills "%s"', (text, values, filled) => {
  expect(interpolate(text, values)).toBe(filled);
});

function CancelLabel() {
  const { lang, setLang, t } = useLanguage();
  // With `t` as the only dependency, the label goes stale unless `t` changes with the language.
  // The fallback differs from the dictionary's text, so the two can't be confused.
  const label = useMemo(() => t('common.cancel', '返回'), [t]);
  return <button onClick={() => setLang(lang === 'zh' ? 'en' : 'zh')}>{label}</button>;
}

function SignedInAs({ userId = 'local' }: { userId?: string }) {
  return (
    <I18nProvider storageKey={keyOf(userId)}>
      <CancelLabel />
    </I18nProvider>
  );
}

test('each account has its own language, at first the one on show, and a change shows at once everywhere', async () => {
  localStorage.setItem(keyOf('mei'), 'en');
  // Any stored value but exactly `en` reads as Chinese.
  localStorage.setItem(keyOf('li'), 'EN');
  const screen = await render(<SignedInAs />);
  await screen.getByRole('button', { name: '取消' }).click();
  await expect.element(screen.getByRole('button', { name: 'Cancel' })).toBeVisible();
  expect([translate('common.cancel'), joined(['Anna', 'Ruby'])]).toEqual(['Cancel', 'Anna, Ruby']);
  expect(translate('not.in.any.dictionary', '仍是中文')).toBe('仍是中文');
  expect(localStorage.getItem(keyOf('local'))).toBe('en');

  await screen.rerender(<SignedInAs userId="newcomer" />);
  await expect.element(screen.getByRole('button', { name: 'Cancel' })).toBeVisible();
  // Nothing was stored for this account, so it keeps the English on show, and an effect stores
  // that.
  expect(localStorage.getItem(keyOf('newcomer'))).toBe('en');

  await screen.rerender(<SignedInAs userId="li" />);
  await expect.element(screen.getByRole('button', { name: '取消' })).toBeVisible();
  await screen.rerender(<SignedInAs userId="mei" />);
  await expect.element(screen.getByRole('button', { name: 'Cancel' })).toBeVisible();
  // As another window's choice arrives.
  localStorage.setItem(keyOf('mei'), 'zh');
  // Browsers don't send this event to the window that made the change, so it is dispatched by
  // hand. The handler rereads the storage, so the value must be stored first.
  window.dispatchEvent(new StorageEvent('storage', { key: keyOf('mei') }));
  await expect.element(screen.getByRole('button', { name: '取消' })).toBeVisible();
});
