/** Runs editor extensions. The activations of one follow each other, and only the latest request has any effect. */
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { unregisterAllFor } from '../registries/ownership.ts';
import { buildExtensionHostApi, publishExtensionGlobals } from './hostApi.ts';
import { extensionDisplayName, reportExtensionFailure, setExtensionActivationOk } from './status.ts';

const inExtensionOrder = createQueues();
const activationGenerationByExtension = new Map<string, number>();

/** The test holds until the extension is next activated or deactivated. */
export function whileUntouched(id: string): () => boolean {
  const generation = activationGenerationByExtension.get(id);
  return () => activationGenerationByExtension.get(id) === generation;
}

function nextGeneration(id: string): void {
  activationGenerationByExtension.set(id, (activationGenerationByExtension.get(id) ?? 0) + 1);
}

async function loadExtensionModule(sourceText: string): Promise<{ activate?: unknown }> {
  const address = URL.createObjectURL(new Blob([sourceText], { type: 'text/javascript' }));
  try {
    return (await import(/* @vite-ignore */ address)) as { activate?: unknown };
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** Never rejects: a failure goes to the extension's status and to the console. */
export function activateExtension(id: string, sourceText: string): Promise<void> {
  nextGeneration(id);
  const isCurrent = whileUntouched(id);
  return inExtensionOrder(id, async () => {
    try {
      await publishExtensionGlobals();
      const host = await buildExtensionHostApi(id);
      if (!isCurrent()) return;
      const { activate } = await loadExtensionModule(sourceText);
      if (!isCurrent()) return;
      // Only now, and with no wait before `activate`: a panel that is open gives way to its successor and stays open.
      unregisterAllFor(id);
      if (typeof activate !== 'function') throw new Error(`${id} 的入口文件没有导出 activate(host)`);
      await activate(host);
      if (!isCurrent()) return unregisterAllFor(id);
      setExtensionActivationOk(id);
      pushLog('info', `[扩展] 已加载 ${extensionDisplayName(id)}`);
    } catch (error) {
      if (isCurrent()) reportExtensionFailure(id, '加载', errorText(error));
      else unregisterAllFor(id);
    }
  });
}

export function reloadExtension(id: string, sourceText: string): Promise<void> {
  pushLog('info', `[扩展] 热更新 ${extensionDisplayName(id)}`);
  return activateExtension(id, sourceText);
}

/** An activation under way stops at its next step, and takes back what it has registered. */
export function deactivateExtension(id: string): void {
  nextGeneration(id);
  unregisterAllFor(id);
  setExtensionActivationOk(id);
}
