/** What the studio knows of each extension's last activation, and by which name its log calls it. */
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

const names = new Map<string, string>();

export function rememberExtensionName(id: string, name: unknown): void {
  if (id && typeof name === 'string' && name.trim()) names.set(id, name.trim());
}

export const extensionDisplayName = (id: string): string => names.get(id) ?? id;

const errors = createSignalStore<Readonly<Record<string, string>>>({});

/** By extension id; one that runs, or is off, has none. */
export const useExtensionActivationErrors = () => useSignalStore(errors);

export const getExtensionActivationError = (id: string): string | undefined =>
  Object.hasOwn(errors.get(), id) ? errors.get()[id] : undefined;

export function setExtensionActivationError(id: string, message: string): void {
  errors.set((all) => ({ ...all, [id]: message }));
}

export function setExtensionActivationOk(id: string): void {
  const { [id]: earlier, ...others } = errors.get();
  if (earlier !== undefined) errors.set(others);
}

export function reportExtensionFailure(id: string, step: '加载' | '打包', message: string): void {
  setExtensionActivationError(id, message);
  pushLog('error', `[扩展] ${extensionDisplayName(id)} ${step}失败：${message}`);
}
