import { translateReport } from '#studio/i18n/reports.ts';
import { translate } from '#studio/i18n/language.tsx';

/** Dictionary keys by the system's error code for a failed file operation. `EEMPTY` is our own, see `errorText`. */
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

/** The message of an error, without technical prefixes such as class names. */
export const failureMessage = (error: unknown): string =>
  ((error instanceof Error && error.message) || String(error))
    .replace(/^Error invoking remote method '[^']*':\s*/, '')
    .replace(/^[A-Za-z]*Error:\s*/, '')
    .replace(/^Media artifact generation failed: /, '')
    // Network failures may begin with an error code such as "ECONNREFUSED：", which authors needn't see.
    .replace(/^[A-Z][A-Z_]+：/, '');

/** Turns an error into the text that the author reads. */
export function errorText(error: unknown): string {
  // Rewrites the media engine's messages as system errors, which are parsed below.
  const message = failureMessage(error)
    .replace(/^Media output must be a non-empty file: (.*)/, "EEMPTY: '$1'")
    .replace(/^Media output does not exist: (.*)/, "ENOENT: '$1'");
  const [, code = '', first, target] = /^(E[A-Z]+): .*?(?:'(.*?)'(?: -> '(.*)')?|$)/.exec(message) ?? [];
  const failure = FILE_FAILURES[code];
  if (!failure) return translateReport(message);
  // The message of a failed copy names source and target. When a disk is full, it is the target's.
  const file = (failure === FILE_FAILURES.ENOSPC && target) || first;
  // Authors needn't know the work's `.HV` folder or temporary files, so such a path is cut to the folder above.
  const path = file?.replace(/[\\/]\.(?:HV|tmp-[\w-]+)([\\/].*)?$/, '');
  const label = translate(failure);
  return path ? translate('common.labelled', '{label}：{value}', { label, value: path }) : label;
}
