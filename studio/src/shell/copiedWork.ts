/** Asks whether a copied folder is a new work. Copies share an id, so their saves and packages would be mixed up. */
import { generateDraftBundleId } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { withMeta } from '#studio/state/document/metaEdits.ts';
import { openDocument, type OpenWork } from '#studio/state/document/openWork.ts';
import { changePackagingConfig, type PackagingConfig } from '#studio/state/export/packagingConfig.ts';

export const tell = (error: Error): void => void notify('error', error);

export async function askAboutCopy(work: OpenWork, projectRoot: string): Promise<void> {
  const [copy] = await getProjectBridge().findWorkCopies(projectRoot);
  if (!copy || openDocument.work !== work) return;
  dialogRegistry.open('builtin.dialog.confirm', {
    title: translate('save.copy.title', '要把这里的作品变成新作品吗？'),
    message: translate(
      'save.copy.message',
      '另一个文件夹里也有这部作品：{folder}。如果现在打开的这一份要做成另一部作品（例如续集），请选「独立的作品」：它会得到新的作品 ID、包名和签名证书，观众的存档和安装包就不会与原作混淆。',
      { folder: copy },
    ),
    detail: translate(
      'save.copy.detail',
      '已发布的原作要保留它的 ID：如果这里是原作，请选「以后再说」，打开副本时再回答。如果两处是同一部作品（备份、另一台电脑的副本，或用来更新已发布的作品），请选「同一作品的副本」，以后不再询问。',
    ),
    confirmLabel: translate('save.copy.own', '独立的作品'),
    alwaysAllowLabel: translate('save.copy.same', '同一作品的副本'),
    cancelLabel: translate('save.unwritten.later', '以后再说'),
    onConfirm: () => void makeOwnWork(work, projectRoot).catch(tell),
    onAlwaysAllow: () => void getProjectBridge().acceptWorkCopies(projectRoot).catch(tell),
  });
}

/** Makes the copy a work of its own. The new id is set last, so that the question returns if a step fails. */
async function makeOwnWork(work: OpenWork, projectRoot: string): Promise<void> {
  const former = work.current?.main.meta;
  if (!former) return;
  const bridge = getProjectBridge();
  const keys = `${projectRoot}/.HV/certs`;
  if (await bridge.pathExists(keys)) await bridge.renamePath(keys, `certs-${former.bundleId}`);
  const bundleId = generateDraftBundleId();
  // Empty names are derived from the new id.
  const withoutIdentity = ({ android, desktop }: PackagingConfig) => ({
    android: { ...android, packageName: '', signing: { mode: 'debug' } },
    desktop: { ...desktop, bundleId: '', signing: { certificatePath: '', password: '' } },
  });
  await changePackagingConfig(projectRoot, withoutIdentity, former.title, bundleId);
  work.edit((latest) => withMeta(latest, { ...latest.main.meta, bundleId }), { undo: 'lasting' });
}
