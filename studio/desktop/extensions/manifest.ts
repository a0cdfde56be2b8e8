import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { EXTENSION_ID_RE, type ExtensionManifest, MANIFEST_FILE } from '../bridge/extensions.ts';

export const isExtensionId = (id: unknown): id is string => typeof id === 'string' && EXTENSION_ID_RE.test(id);

/** What installing and packaging ask for; the runtime section is the page's to read. */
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

/** Null unless the folder has a valid one. */
export const readManifest = (extensionDir: string): Promise<ExtensionManifest | null> =>
  readFile(join(extensionDir, MANIFEST_FILE), 'utf8').then(parseManifest, () => null);
