import { findLocks } from '#core';
import type { PloqSnapshot } from '#schema';
import { firstNames, type TranslateFn } from '#studio/i18n/language.tsx';

/** Names what the work sells. In an export that runs by itself nobody can open it, since there is nobody to pay. */
export function lockWarning(t: TranslateFn, snapshot: PloqSnapshot): string | undefined {
  const names = findLocks(snapshot).map(({ label }) => label);
  if (names.length === 0) return undefined;
  return t(
    'runtimeExport.locked',
    '导出的作品无法付费解锁，观众将打不开：{names}。要让观众进入，请先把访问规则改为免费。',
    { names: firstNames(names) },
  );
}
