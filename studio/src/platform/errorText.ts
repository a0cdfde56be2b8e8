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

/** The message of a failure, without the names of channel and class that the bridge puts before it. */
export const failureMessage = (error: unknown): string =>
  ((error instanceof Error && error.message) || String(error))
    .replace(/^Error invoking remote method '[^']*':\s*/, '')
    .replace(/^[A-Za-z]*Error:\s*/, '')
    .replace(/^Media artifact generation failed: /, '')
    // An outage is explained in one sentence, without its technical reason.
    .replace(/^[A-Z][A-Z_]+：/, '');

/** The text that tells the author of a failure. */
export function errorText(error: unknown): string {
  // The media engine's own refusals read like the system's.
  const message = failureMessage(error)
    .replace(/^Media output must be a non-empty file: (.*)/, "EEMPTY: '$1'")
    .replace(/^Media output does not exist: (.*)/, "ENOENT: '$1'");
  const [, code = '', first, target] = /^(E[A-Z]+): .*?(?:'(.*?)'(?: -> '(.*)')?|$)/.exec(message) ?? [];
  const failure = FILE_FAILURES[code];
  if (!failure) return translateReport(message);
  // The message of a failed copy names the source first, but the full disk is the target's.
  const file = (failure === FILE_FAILURES.ENOSPC && target) || first;
  // Authors know their work's folder, not the system folder in it, nor the name of a file that is still being written.
  const path = file?.replace(/[\\/]\.(?:HV|tmp-[\w-]+)([\\/].*)?$/, '');
  const label = translate(failure);
  return path ? translate('common.labelled', '{label}：{value}', { label, value: path }) : label;
}
