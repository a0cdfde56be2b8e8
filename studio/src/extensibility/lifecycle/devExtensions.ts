/** The extensions that are written inside a project: a folder each, with a manifest. */
import { changeText } from '#studio/state/files/changeText.ts';
import type { StudioFsBridge } from '#studio/state/operations/executionContext.ts';
import { isPlainObject, type PloqRuntimeExtension } from '#schema';
import { type ExtensionManifest, getProjectBridge, MANIFEST_FILE } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { hasRuntimeManifest, isRuntimeDependencyDir } from '#studio/state/files/assetFiles.ts';
import { isInstalledVersion } from '#studio/state/files/extensionSources.ts';
import { hasHung } from '../host/hangs.ts';
import { hasDevExtensionConsent } from '../workspace/consent.ts';
import { extensionsDevRoot, readDevExtensionsState } from '../workspace/devState.ts';
import { getRuntimeExtensionWorkspaceContext } from '../workspace/registry.ts';

/** As its author wrote it: only the id is sure, and the texts that the studio shows are texts. */
export type DevExtensionManifest = Pick<ExtensionManifest, 'id'> & Partial<ExtensionManifest>;

export interface DevExtension {
  folderPath: string;
  manifest: DevExtensionManifest;
}

export interface DevExtensionItem extends DevExtension {
  /** Whether it runs; a runtime extension, whether the open work plays it. */
  enabled: boolean;
  /** Whether it is loaded with the project, and again after each change of its files. */
  isFollowed: boolean;
  order: number;
}

/** Null for what is no JSON object. */
export function parseManifestObject(text: string | null): Record<string, unknown> | null {
  const parsed = parseJson(text);
  return isPlainObject(parsed) ? parsed : null;
}

/** Changes what the studio keeps in the manifest of a runtime extension, and nothing that its author may be writing meanwhile. */
export const patchRuntimeManifest = (fs: StudioFsBridge, path: string, fields: object): Promise<string | null> =>
  changeText(fs, path, (latest) => {
    const manifest = parseManifestObject(latest);
    const next = manifest && { ...manifest, runtime: { ...(manifest.runtime as object), ...fields } };
    return JSON.stringify(next) === JSON.stringify(manifest) ? latest : JSON.stringify(next, null, 2);
  });

function parseDevManifest(text: string | null): DevExtensionManifest | null {
  const manifest = parseManifestObject(text);
  if (typeof manifest?.id !== 'string' || !manifest.id) return null;
  for (const field of ['publisher', 'name', 'version', 'description', 'main']) {
    if (typeof manifest[field] !== 'string') delete manifest[field];
  }
  return manifest as DevExtensionManifest;
}

/**
 * Whether a runtime extension plays is for the work's record of it to say, since that is saved, undone and sent on with the
 * work. What this machine keeps counts only until there is a record.
 */
async function stateInWork(
  projectRoot: string,
  folderPath: string,
  record: PloqRuntimeExtension | undefined,
  flag: boolean | undefined,
): Promise<Pick<DevExtensionItem, 'enabled' | 'isFollowed'>> {
  if (!record) return { enabled: false, isFollowed: flag !== false };
  const enabled = record.enabled && !(await isInstalledVersion(record));
  return { enabled, isFollowed: enabled && !(await isReceivedCopy(projectRoot, folderPath, record)) };
}

/**
 * The sources of a package that this user hasn't installed lie in the project, where they can be changed. Until that happens the
 * work keeps the package's own code, which a newer one may replace where it is installed.
 */
const isReceivedCopy = async (projectRoot: string, folderPath: string, record: PloqRuntimeExtension) =>
  record.source.channel === 'installed' && (await hasSourcesOf(projectRoot, folderPath, record));

/** Whether the folder still has what the work's record was compiled from. */
export async function hasSourcesOf(projectRoot: string, folderPath: string, { source }: PloqRuntimeExtension) {
  for (const [path, { encoding, content }] of Object.entries(source.files)) {
    // Nobody edits packages, and there may be thousands of files.
    if (encoding !== 'utf8' || isRuntimeDependencyDir(path)) continue;
    const text = await getProjectBridge().readTextFileIfExists(`${folderPath}/${path}`, projectRoot);
    if (text !== content) return false;
  }
  return true;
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
    const order = places[id] ?? items.length;
    if (hasRuntimeManifest(manifest)) {
      const record = records.find((other) => other.id === id);
      items.push({ folderPath, manifest, order, ...(await stateInWork(projectRoot, folderPath, record, flags[id])) });
    } else {
      const enabled = flags[id] !== false && !hasHung(id) && (await hasDevExtensionConsent(folder, id));
      items.push({ folderPath, manifest, order, enabled, isFollowed: enabled });
    }
  }
  return items.toSorted((a, b) => a.order - b.order);
}

/** Refuses an id that another folder has: neither of the two could be compiled. */
export async function createDevExtension(
  projectRoot: string,
  folderSlug: string,
  displayName: string,
  templateId = 'blank',
): Promise<DevExtension> {
  return (await import('./creating.ts')).createFromTemplate(projectRoot, folderSlug, displayName, templateId);
}
