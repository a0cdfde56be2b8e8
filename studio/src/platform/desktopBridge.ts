// How pages reach the main process. The bridge object is there before any page script runs.
import type { VantoroDesktop } from '../../desktop/bridge/channels.ts';

export type { VantoroDesktop };
export type * from '../../desktop/bridge/records.ts';
export { sanitizeItemName } from '../../desktop/bridge/itemNames.ts';
export { TEMPLATE_FILE_LIMIT, templateContentType, toTemplatePath } from '../../desktop/bridge/templatePaths.ts';
export { CLOUD_DRAFT_MARKER } from '../../desktop/bridge/templateRecords.ts';
export { DISCARD_OFFER_MS } from '../../desktop/bridge/records.ts';
export { EXTENSION_ID_RE, MANIFEST_FILE, README_FILE } from '../../desktop/bridge/extensions.ts';

declare global {
  /** Absent in a plain browser. */
  var vantoroDesktop: VantoroDesktop | undefined;
}

export type ProjectBridge = VantoroDesktop['project'];

export function isDesktopRuntime(): boolean {
  return Boolean(globalThis.vantoroDesktop?.apiRequest);
}

export function getProjectBridge(): ProjectBridge {
  const bridge = globalThis.vantoroDesktop?.project;
  if (!bridge) throw new Error('桌面端本地文件系统桥不可用（仅桌面端支持本地作品文件夹）');
  return bridge;
}

export function getExtensionsBridge(): VantoroDesktop['extensions'] {
  const bridge = globalThis.vantoroDesktop?.extensions;
  if (!bridge) throw new Error('桌面端功能不可用');
  return bridge;
}
