/** The extensions that are written inside a project: a folder each, with a manifest. */
import { isPlainObject } from '#schema';
import { type ExtensionManifest, MANIFEST_FILE } from '#studio/platform/desktopBridge.ts';
import { hasRuntimeManifest } from '#studio/state/files/assetFiles.ts';
import { hasDevExtensionConsent } from '../workspace/consent.ts';
import { extensionsDevRoot, readDevExtensionsState } from '../workspace/devState.ts';
import { getRuntimeExtensionWorkspaceContext } from '../workspace/registry.ts';

/** As its author wrote it: only the id is sure, and the texts that the studio shows are texts. */
export type DevExtensionManifest = Pick<ExtensionManifest, 'id'> & Partial<ExtensionManifest>;

export interface DevExtensionItem {
  folderPath: string;
  manifest: DevExtensionManifest;
  enabled: boolean;
  order: number;
}

/** Null for what is no JSON object. */
export function parseManifestObject(text: string | null): Record<string, unknown> | null {
  try {
    const parsed: unknown = JSON.parse(text ?? '');
    return isPlainObject(parsed) ? parsed : null;
  } catch {
    return null;
  }
}

function parseDevManifest(text: string | null): DevExtensionManifest | null {
  const manifest = parseManifestObject(text);
  if (typeof manifest?.id !== 'string' || !manifest.id) return null;
  for (const field of ['publisher', 'name', 'version', 'description', 'main']) {
    if (typeof manifest[field] !== 'string') delete manifest[field];
  }
  return manifest as DevExtensionManifest;
}

/** A folder whose manifest can't be read is no extension; `onUnreadable` hears of it. */
export async function listDevExtensions(
  projectRoot: string,
  onUnreadable?: (manifestPath: string) => void,
): Promise<DevExtensionItem[]> {
  const bridge = globalThis.vantoroDesktop?.project;
  const tree = await bridge?.readDirTreeIfExists(extensionsDevRoot(projectRoot), projectRoot);
  if (!bridge || !tree?.isDir) return [];
  const { enabled: flags = {}, order: places = {} } = await readDevExtensionsState(projectRoot);
  const records = getRuntimeExtensionWorkspaceContext()?.getSnapshot().runtimeExtensions ?? [];
  const items: DevExtensionItem[] = [];
  for (const folder of tree.children.filter(({ isDir }) => isDir)) {
    const folderPath = folder.path;
    const text = await bridge.readTextFileIfExists(`${folderPath}/${MANIFEST_FILE}`, projectRoot);
    const manifest = parseDevManifest(text);
    if (!manifest) {
      if (text !== null) onUnreadable?.(`${folder.name}/${MANIFEST_FILE}`);
      continue;
    }
    const { id } = manifest;
    const mayRun = hasRuntimeManifest(manifest) || hasDevExtensionConsent(folder, id);
    const enabled = mayRun && flags[id] !== false && records.find((record) => record.id === id)?.enabled !== false;
    items.push({ folderPath, manifest, enabled, order: places[id] ?? items.length });
  }
  return items.toSorted((a, b) => a.order - b.order);
}

/** Refuses an id that another folder has: neither of the two could be compiled. */
export async function createDevExtension(
  projectRoot: string,
  folderSlug: string,
  displayName: string,
  templateId = 'blank',
): Promise<DevExtensionItem> {
  return (await import('./creating.ts')).createFromTemplate(projectRoot, folderSlug, displayName, templateId);
}
