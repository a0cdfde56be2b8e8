/** Runs editor extensions. Of several activations of one extension, only the latest takes effect. */
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import { createQueues } from '#studio/platform/queue.ts';
import { unregisterAllFor } from '../registries/ownership.ts';
import { whileNoted } from './hangs.ts';
import { buildExtensionHostApi, publishExtensionGlobals } from './hostApi.ts';
import { extensionDisplayName, reportExtensionFailure, setExtensionActivationOk } from './status.ts';

const PATIENCE_SECONDS = 5;

const inExtensionOrder = createQueues();
const activationGenerationByExtension = new Map<string, number>();
/** The host object of each running extension. Its earlier host objects can't register anything. */
const runningHostByExtension = new Map<string, object>();

/** Gives a test that is true until the extension is activated or deactivated again. */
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

/** Activates an extension. Never rejects: a failure goes to the extension's status and to the log. */
export function activateExtension(id: string, sourceText: string): Promise<void> {
  nextGeneration(id);
  const isCurrent = whileUntouched(id);
  const fail = (error: unknown) => {
    if (isCurrent()) reportExtensionFailure(id, 'loading', error);
  };

  const run = async (host: object) => {
    const { activate } = await loadExtensionModule(sourceText);
    if (!isCurrent()) return;
    // The old entries are removed right before `activate` adds the new ones, so an open panel stays open.
    unregisterAllFor(id);
    runningHostByExtension.set(id, host);
    if (typeof activate !== 'function')
      throw new Error(translate('extensions.log.entry_file_doesnt', '{id} 的入口文件没有导出 activate(host)', { id }));
    await activate(host);
    if (!isCurrent()) return;
    setExtensionActivationOk(id);
    pushLog(
      'info',
      translate('extensions.log.extensions_loaded', '[扩展] 已加载 {value}', { value: extensionDisplayName(id) }),
    );
  };

  return inExtensionOrder(id, async () => {
    await publishExtensionGlobals();
    const host: object = await buildExtensionHostApi(id, () => runningHostByExtension.get(id) === host);
    if (isCurrent()) await whileNoted(id, () => withinPatience(run(host).catch(fail)));
  }).catch(fail);
}

/** Fails a slow `activate`, since other extensions wait for this one. It may still finish, which clears the failure. */
function withinPatience(running: Promise<void>): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(
      () =>
        reject(
          new Error(
            translate('left_sidebar.extensions.activation_hangs', 'activate(host) {seconds} 秒后仍未返回', {
              seconds: PATIENCE_SECONDS,
            }),
          ),
        ),
      PATIENCE_SECONDS * 1000,
    );
    void running.then(resolve).finally(() => clearTimeout(timer));
  });
}

export function reloadExtension(id: string, sourceText: string): Promise<void> {
  pushLog(
    'info',
    translate('extensions.log.extensions_updating', '[扩展] 热更新 {value}', { value: extensionDisplayName(id) }),
  );
  return activateExtension(id, sourceText);
}

/** Switches an extension off. An activation that is still running stops at its next step. */
export function deactivateExtension(id: string): void {
  nextGeneration(id);
  runningHostByExtension.delete(id);
  unregisterAllFor(id);
  setExtensionActivationOk(id);
}
