/** Activates runtime extensions. They never run in the studio's page, but are compiled and saved into the open work. */
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import { getExtensionsBridge, getProjectBridge, MANIFEST_FILE } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { findDevExtensionDirectory, syncRuntimeExtensionAssets } from '#studio/state/files/extensionSources.ts';
import { readRuntimeManifest, type RuntimeManifest } from '#studio/state/files/runtimeManifest.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import type { SourceReader } from '../compile/bundler.ts';
import { deactivateExtension } from '../host/activation.ts';
import { whileCompiling } from '../host/status.ts';
import { runtimeExtensionLabel, setDevExtensionEnabled } from '../workspace/devState.ts';
import {
  getRuntimeExtensionWorkspaceContext,
  persistRuntimeArtifact,
  waitForRuntimeExtensionWorkspaceContext,
} from '../workspace/registry.ts';
import { type DevExtension, parseManifestObject, patchRuntimeManifest } from './devExtensions.ts';

export async function loadRuntimeDev({ folderPath, manifest }: DevExtension): Promise<void> {
  const context = await waitForRuntimeExtensionWorkspaceContext();
  if (!context) {
    throw new StudioApiError('RUNTIME_PROJECT_MISMATCH', '运行扩展热更新等待可写作品上下文超时：请重新打开作品后重试');
  }
  const { projectRoot } = context;
  const read: SourceReader = (path) => getProjectBridge().readTextFileIfExists(`${folderPath}/${path}`, projectRoot);
  await whileCompiling(manifest.id, () => activateRuntimeManifest(manifest, read, 'dev', context));
  // Without this, a reload would bring the extension back after an undo has removed it.
  await setDevExtensionEnabled(projectRoot, manifest.id, false);
}

export async function loadRuntimeInstalled(
  manifest: { id: string },
  context = getRuntimeExtensionWorkspaceContext(),
): Promise<void> {
  if (!context?.projectRoot) {
    throw new StudioApiError('RUNTIME_PROJECT_MISMATCH', '请先打开作品，再启用运行扩展；安装不代表作品使用');
  }
  const read: SourceReader = (path) => getExtensionsBridge().readFile(manifest.id, path);
  await whileCompiling(manifest.id, () => activateRuntimeManifest(manifest, read, 'installed', context));
}

async function activateRuntimeManifest(
  written: { id: string },
  read: SourceReader,
  source: 'dev' | 'installed',
  context: StudioExecutionContext,
): Promise<void> {
  const label = runtimeExtensionLabel(written);
  try {
    const declared = readRuntimeManifest(written);
    const manifest = source === 'dev' ? await syncDevRuntimeAssets(context, declared) : declared;
    const { compileRuntimeExtension } = await import('../compile/index.ts');
    const artifact = await compileRuntimeExtension(manifest.runtime.entry, read);
    const { projectRoot } = context;
    await persistRuntimeArtifact({ projectRoot, extensionId: manifest.id, manifest, artifact, source, context });
    pushLog(
      'info',
      source === 'dev'
        ? translate('extensions.log.ready_in_work', '[扩展] 运行扩展已就绪 {label}（工程内）', { label })
        : translate('extensions.log.ready_installed', '[扩展] 运行扩展已就绪 {label}（已安装）', { label }),
    );
  } catch (error) {
    const values = { label, reason: errorText(error) };
    pushLog(
      'error',
      translate('extensions.log.runtime_failed', '[扩展] 运行扩展「{label}」加载失败：{reason}', values),
    );
    throw error;
  }
  // Stops the editor extension that the folder may have had until now.
  deactivateExtension(written.id);
}

/** Adds the folder's media to the work's pool. Writing the manifest causes one more reload, which changes nothing. */
async function syncDevRuntimeAssets(
  context: StudioExecutionContext,
  manifest: RuntimeManifest,
): Promise<RuntimeManifest> {
  // A missing or duplicate folder is ignored here, since the save refuses it and says why.
  const directory = await findDevExtensionDirectory(context, manifest.id).catch(() => null);
  const path = `${directory}/${MANIFEST_FILE}`;
  const onDisk = directory && parseManifestObject(await context.fs.readTextFileIfExists(path));
  if (!directory || !onDisk) return manifest;
  const { assets } = await syncRuntimeExtensionAssets(context, directory, readRuntimeManifest(onDisk).runtime.assets);
  const latest = parseManifestObject(await patchRuntimeManifest(context.fs, path, { assets }));
  return latest ? readRuntimeManifest(latest) : manifest;
}
