import { translateReport } from '#studio/i18n/reports.ts';
import { translate } from '#studio/i18n/language.tsx';

/** Dictionary keys, by the code with which the system refuses work on files. */
const FILE_FAILURES: Readonly<Record<string, string>> = {
  ENOENT: 'fileFailure.missing',
  EISDIR: 'fileFailure.folder',
  EEXIST: 'fileFailure.exists',
  EACCES: 'fileFailure.denied',
  EPERM: 'fileFailure.denied',
  EROFS: 'fileFailure.read_only',
  ENOSPC: 'fileFailure.full',
  EDQUOT: 'fileFailure.full',
  EBUSY: 'fileFailure.busy',
  EIO: 'fileFailure.io',
  ENAMETOOLONG: 'fileFailure.too_long',
  EEMPTY: 'fileFailure.empty',
};

/** A failure's own words. One of the main process arrives wrapped in the names of its channel and its class. */
export const failureMessage = (error: unknown): string =>
  ((error instanceof Error && error.message) || String(error))
    .replace(/^Error invoking remote method '[^']*':\s*/, '')
    .replace(/^[A-Za-z]*Error:\s*/, '')
    .replace(/^Media artifact generation failed: /, '')
    // Of an outage the explanation is enough.
    .replace(/^[A-Z][A-Z_]+：/, '');

/** What a failure tells the author. */
export function errorText(error: unknown): string {
  // The media engine's own refusal reads like the system's.
  const message = failureMessage(error).replace(/^Media output must be a non-empty file: (.*)/, "EEMPTY: '$1'");
  const [, code = '', first, target] = /^(E[A-Z]+): .*?(?:'(.*?)'(?: -> '(.*)')?|$)/.exec(message) ?? [];
  const failure = FILE_FAILURES[code];
  if (!failure) return translateReport(message);
  // A copy names its source first, but the disk that is full is the target's.
  const file = (failure === FILE_FAILURES.ENOSPC && target) || first;
  // Authors know their work's folder, not the system folder in it, nor the name of a file that is still being written.
  const path = file?.replace(/[\\/]\.(?:HV|tmp-[\w-]+)([\\/].*)?$/, '');
  const label = translate(failure);
  return path ? translate('common.labelled', '{label}：{value}', { label, value: path }) : label;
}
