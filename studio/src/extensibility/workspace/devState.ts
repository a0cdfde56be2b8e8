/** The local state of a project's own extensions, which isn't part of the work. */
import { isPlainObject } from '#schema';
import { createQueues } from '#studio/platform/queue.ts';

export const EXTENSIONS_DEV_DIR = 'extensions-dev';

export const extensionsDevRoot = (projectRoot: string): string => `${projectRoot}/${EXTENSIONS_DEV_DIR}`;

/** The id of a new extension, after which its folder is named. */
export const devExtensionId = (folderSlug: string): string => `ext.dev.${folderSlug}`;

export interface DevExtensionsState {
  /** By extension id. */
  enabled?: Record<string, boolean>;
  /** By extension id, its position in the list. The default is the position of its folder. */
  order?: Record<string, number>;
}

export async function readDevExtensionsState(projectRoot: string): Promise<DevExtensionsState> {
  const localState = await globalThis.vantoroDesktop?.project.readLocalState(projectRoot);
  return isPlainObject(localState?.devExtensions) ? localState.devExtensions : {};
}

/** Writes take turns, since each replaces the whole record. */
const inProjectOrder = createQueues();

function writeDevExtensionsState(projectRoot: string, patchOf: (state: DevExtensionsState) => DevExtensionsState) {
  return inProjectOrder(projectRoot, async () => {
    const state = await readDevExtensionsState(projectRoot);
    const devExtensions = { ...state, ...patchOf(state) };
    await globalThis.vantoroDesktop?.project.patchLocalState(projectRoot, { devExtensions });
  });
}

export async function setDevExtensionEnabled(projectRoot: string, id: string, isEnabled: boolean): Promise<void> {
  if ((await readDevExtensionsState(projectRoot)).enabled?.[id] === isEnabled) return;
  await writeDevExtensionsState(projectRoot, ({ enabled }) => ({ enabled: { ...enabled, [id]: isEnabled } }));
}

export const setDevExtensionOrder = (projectRoot: string, id: string, place: number): Promise<void> =>
  writeDevExtensionsState(projectRoot, ({ order }) => ({ order: { ...order, [id]: place } }));

/** The ids of the extensions that each project has started. One that is missing in a later listing is stopped. */
export const knownDevExtensionIdsByProject = new Map<string, Set<string>>();

export function forgetProjectDevExtensions(projectRoot: string): void {
  knownDevExtensionIdsByProject.delete(projectRoot);
}

/** Packages an extension, and returns the path of the package. */
export async function packageDevExtension(projectRoot: string, folderPath: string): Promise<string> {
  const bridge = globalThis.vantoroDesktop?.extensions;
  if (!bridge) throw new Error('桌面端功能不可用');
  return await bridge.packageDevExtension(folderPath, `${projectRoot}/build/extensions`);
}

/** The extension's name for the author, even if its manifest is broken. */
export function runtimeExtensionLabel(manifest: unknown): string {
  const { name, id } = isPlainObject(manifest) ? manifest : {};
  const trimmed = (text: unknown) => (typeof text === 'string' ? text.trim() : '');
  return trimmed(name) || trimmed(id) || '未知扩展';
}
