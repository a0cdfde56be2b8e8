import { dialogRegistry, useRegistry } from '#studio/registries/index.ts';

export const ACCOUNT_DIALOG = 'builtin.dialog.accountCenter';

/** Whether this build can sell credits and change an account; without that, nothing may lead there. */
export const useHasAccountScreens = (): boolean => useRegistry(dialogRegistry).has(ACCOUNT_DIALOG);
