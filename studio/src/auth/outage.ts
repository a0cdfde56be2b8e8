/** The text that users read if the backend can't be reached. The cause is in the main process's log. */
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';

/** The main process answers with status 504 when the backend didn't answer. */
export const isOutage = ({ status }: { status: number }): boolean => status === 504;

export const outageText = (): string => translate('common.outage', '暂时连不上服务器，请稍后再试。');

/** Turns the main process's message into one for users. If it begins with an error code, the connection failed. */
export const failureReason = (message: string): string =>
  /^[A-Z][A-Z_]+：/.test(message) ? outageText() : errorText(message);

export function throwOnOutage(response: Response): void {
  if (isOutage(response)) throw new Error(outageText());
}
