import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { EXTENSION_ID_RE, type ExtensionManifest, MANIFEST_FILE } from '../bridge/extensions.ts';

export const isExtensionId = (id: unknown): id is string => typeof id === 'string' && EXTENSION_ID_RE.test(id);

/** Whether a manifest has the fields that installing and packaging need. Pages check its runtime section themselves. */
export function isValidManifest(raw: unknown): raw is ExtensionManifest {
  if (typeof raw !== 'object' || raw === null) return false;
  const { id, publisher, name, version, description, main, engines } = raw as Partial<ExtensionManifest>;
  const texts = [publisher, name, version, description, main, engines?.studio];
  return isExtensionId(id) && texts.every((text) => typeof text === 'string');
}

export function parseManifest(text: string): ExtensionManifest | null {
  try {
    const raw: unknown = JSON.parse(text);
    return isValidManifest(raw) ? raw : null;
  } catch {
    return null;
  }
}

/** Reads a folder's manifest. Null when it is missing or invalid. */
export const readManifest = (extensionDir: string): Promise<ExtensionManifest | null> =>
  readFile(join(extensionDir, MANIFEST_FILE), 'utf8').then(parseManifest, () => null);
