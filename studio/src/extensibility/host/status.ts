/** Keeps the errors of each extension's last activation, and the names of extensions for messages and the log. */
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import { errorText, failureMessage } from '#studio/platform/errorText.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

/** Shown as the extension's error while its sources wait for the author's yes. An older version may be running. */
export const AWAITING_YES = '源码被 AI 助手或外部工具改过，等你确认后才会运行';

const names = new Map<string, string>();

export function rememberExtensionName(id: string, name: unknown): void {
  if (id && typeof name === 'string' && name.trim()) names.set(id, name.trim());
}

export const extensionDisplayName = (id: string): string => names.get(id) ?? id;

const errors = createSignalStore<Readonly<Record<string, string>>>({});

/** By extension id, why its last activation failed or was held back. */
export const useExtensionActivationErrors = () => useSignalStore(errors);

export const getExtensionActivationError = (id: string): string | undefined =>
  Object.hasOwn(errors.get(), id) ? errors.get()[id] : undefined;

export function setExtensionActivationError(id: string, error: unknown): void {
  errors.set((all) => ({ ...all, [id]: failureMessage(error) }));
}

export function setExtensionActivationOk(id: string): void {
  const { [id]: earlier, ...others } = errors.get();
  if (earlier !== undefined) errors.set(others);
}

const compiling = createSignalStore<readonly string[]>([]);

/** Whether the runtime extension is being loaded. A first compile may take a while without any other sign. */
export const useIsExtensionCompiling = (id: string): boolean => useSignalStore(compiling).includes(id);

export async function whileCompiling(id: string, compile: () => Promise<void>): Promise<void> {
  compiling.set((ids) => [...ids, id]);
  try {
    await compile();
  } finally {
    compiling.set((ids) => ids.toSpliced(ids.indexOf(id), 1));
  }
}

export function reportExtensionFailure(id: string, step: 'loading' | 'building', error: unknown): void {
  setExtensionActivationError(id, error);
  const values = { name: extensionDisplayName(id), reason: errorText(error) };
  pushLog(
    'error',
    step === 'loading'
      ? translate('extensions.log.loading_failed', '[扩展] {name} 加载失败：{reason}', values)
      : translate('extensions.log.building_failed', '[扩展] {name} 打包失败：{reason}', values),
  );
}
