/*
 * Turns what went wrong while a bundle was imported into warning notices for the author: one for
 * each load warning, and one for the lost files together.
 */
import type { PloqLoadWarning } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';

export const notifyPloqLoadWarning = (warning: PloqLoadWarning): void =>
  void notify('warning', translateReport(warning.message), { duration: 10_000 });

const MAX_NAMED = 5;

/** Warns of the bundle's files that could not be imported, and names the first few. */
export function notifyLostFiles(paths: readonly string[]): void {
  // Seven paths give five names and an ellipsis, five give no ellipsis; `count` tells the full
  // number.
  const names = [...paths.slice(0, MAX_NAMED), ...(paths.length > MAX_NAMED ? ['…'] : [])].join('\n');
  const text = translate(
    'zip.lost_files',
    '作品包中有 {count} 个文件未能导入（已损坏，或名称、大小不被系统接受）：\n{names}',
    {
      count: paths.length,
      names,
    },
  );
  notify('warning', text, { duration: 30_000 });
}
