/** How the studio tells that the backend can't be reached: one sentence everywhere. The cause is in the main process's log. */
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';

/** The main process answers with this status when no answer came. */
export const isOutage = ({ status }: { status: number }): boolean => status === 504;

export const outageText = (): string => translate('common.outage', '暂时连不上服务器，请稍后再试。');

/** The main process puts the system's code before a connection that failed. */
export const failureReason = (message: string): string =>
  /^[A-Z][A-Z_]+：/.test(message) ? outageText() : errorText(message);

/** For callers that would otherwise name the status of a failed answer. */
export function throwOnOutage(response: Response): void {
  if (isOutage(response)) throw new Error(outageText());
}
