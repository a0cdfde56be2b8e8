/*
 * Holds the bound keys for a component and wraps the desktop bridge's calls with notices of
 * success or failure. Adding, changing, renaming and removing go through `run`, which calls the
 * bridge and then sends KEYS_CHANGED_EVENT. The result isn't patched into `keys`: the event makes
 * each mounted hook, this one included, load the list again. Without the bridge the list is empty
 * and changes resolve to false.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { CanvasAssetKey, VantoroDesktop } from '#studio/platform/desktopBridge.ts';
import { KEYS_CHANGED_EVENT, listAssetKeys } from './assetKeys.ts';

type Bridge = VantoroDesktop['canvasAssetKeys'];

/**
 * Passes on an Error that has a message. Anything else, such as a rejection with a plain string,
 * is replaced by the translated fallback.
 */
const tell = (error: unknown, fallback: string) =>
  notify('error', error instanceof Error && error.message ? error : fallback);

/** The bound keys, and functions that change them. Each resolves to false if nothing was changed. */
export function useKeyBindings() {
  const { t } = useLanguage();
  const bridge = globalThis.vantoroDesktop?.canvasAssetKeys;
  const [keys, setKeys] = useState<CanvasAssetKey[] | null>(null);
  const [busy, setBusy] = useState(false);

  const reload = useEffectEvent(() => {
    // A failed reload keeps the keys already known. Only if the first load fails does null become
    // an empty list, which ends the loading display.
    listAssetKeys().then(setKeys, (error: unknown) => {
      tell(error, t('settings.canvas_asset_keys.load_failed', '加载秘钥失败'));
      setKeys((known) => known ?? []);
    });
  });
  // The form may be open twice, in the settings and as a dialog, so each one follows the other's changes.
  useEffect(() => {
    const listener = () => reload();
    listener();
    window.addEventListener(KEYS_CHANGED_EVENT, listener);
    return () => window.removeEventListener(KEYS_CHANGED_EVENT, listener);
  }, []);

  async function run(change: (bridge: Bridge) => Promise<unknown>, done: string, failed: string): Promise<boolean> {
    // Neither case shows a notice or sends the event.
    if (!bridge || busy) return false;
    setBusy(true);
    try {
      await change(bridge);
      // Sent only after the bridge has finished, because the listeners run at once and read the
      // list back from it.
      window.dispatchEvent(new CustomEvent(KEYS_CHANGED_EVENT));
      notify('success', done);
      return true;
    } catch (error) {
      tell(error, failed);
      return false;
    } finally {
      setBusy(false);
    }
  }

  return {
    keys,
    busy,
    add: (input: Parameters<Bridge['add']>[0]) =>
      run(
        ({ add }) => add(input),
        t('settings.canvas_asset_keys.added', '秘钥已添加'),
        t('settings.canvas_asset_keys.add_failed', '添加秘钥失败'),
      ),
    change: (id: string, key: string) =>
      run(
        ({ change }) => change({ id, key }),
        t('settings.canvas_asset_keys.changed', '秘钥已变更'),
        t('settings.canvas_asset_keys.change_failed', '变更秘钥失败'),
      ),
    rename: (id: string, name: string) =>
      run(
        ({ update }) => update({ id, name: name.trim() }),
        t('settings.canvas_asset_keys.renamed', '已重命名；新下载将落新目录，本地已有文件不受影响'),
        t('settings.canvas_asset_keys.rename_failed', '重命名失败'),
      ),
    remove: (id: string) =>
      run(
        ({ remove }) => remove(id),
        t('settings.canvas_asset_keys.deleted', '已删除'),
        t('settings.canvas_asset_keys.delete_failed', '删除秘钥失败'),
      ),
    // Changes no key, so it bypasses `run`: it works while a change is under way and causes no
    // reload.
    copy: (id: string) =>
      void bridge?.copy(id).then(
        () => notify('success', t('settings.canvas_asset_keys.copied', '已复制到剪贴板')),
        (error: unknown) => tell(error, t('settings.canvas_asset_keys.copy_failed', '复制失败')),
      ),
  };
}

export type KeyBindings = ReturnType<typeof useKeyBindings>;
