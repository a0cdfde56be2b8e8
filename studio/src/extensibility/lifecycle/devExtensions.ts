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

/** A manifest as its author wrote it, in which only the id is certain. */
export type DevExtensionManifest = Pick<ExtensionManifest, 'id'> & Partial<ExtensionManifest>;

export interface DevExtension {
  folderPath: string;
  manifest: DevExtensionManifest;
}

export interface DevExtensionItem extends DevExtension {
  /** Whether the editor extension is on, or whether the open work plays the folder's runtime extension. */
  enabled: boolean;
  /** Whether the extension is loaded with the project, and again after each change of its files. */
  isFollowed: boolean;
  order: number;
}

/** Parses a manifest. Null when it isn't a JSON object. */
export function parseManifestObject(text: string | null): Record<string, unknown> | null {
  const parsed = parseJson(text);
  return isPlainObject(parsed) ? parsed : null;
}

/** Changes fields in a manifest's runtime section, and nothing else: its author may be editing the file. */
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
 * The state of a runtime extension. The work's record decides it, since that is saved, undone and passed on with the
 * work. `flag`, from the project's local state, counts only until there is a record.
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
 * Whether the folder is an unchanged copy of a package that came with the work. Such a copy isn't compiled, so
 * that newer versions of the package still reach the work.
 */
const isReceivedCopy = async (projectRoot: string, folderPath: string, record: PloqRuntimeExtension) =>
  record.source.channel === 'installed' && (await hasSourcesOf(projectRoot, folderPath, record));

/** Whether the folder still has the sources from which the work's record was compiled. */
export async function hasSourcesOf(projectRoot: string, folderPath: string, { source }: PloqRuntimeExtension) {
  for (const [path, { encoding, content }] of Object.entries(source.files)) {
    // Packages are left out, since they may have thousands of files.
    if (encoding !== 'utf8' || isRuntimeDependencyDir(path)) continue;
    const text = await getProjectBridge().readTextFileIfExists(`${folderPath}/${path}`, projectRoot);
    if (text !== content) return false;
  }
  return true;
}

/** Lists the project's extensions. A folder with an invalid manifest is left out, and `onUnreadable` is told. */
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

/** Creates an extension from a template. Refuses an id that is taken. */
export async function createDevExtension(
  projectRoot: string,
  folderSlug: string,
  displayName: string,
  templateId = 'blank',
): Promise<DevExtension> {
  return (await import('./creating.ts')).createFromTemplate(projectRoot, folderSlug, displayName, templateId);
}
