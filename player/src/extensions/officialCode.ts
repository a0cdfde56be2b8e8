/**
 * Loads the code of official extensions. Each extension has a file of its own, which is missing in exports of works
 * that don't use the extension.
 */
import { insist } from '../host/insist.ts';
import type { OfficialExtension } from './viewProps.ts';

const CODE: Record<string, () => Promise<{ default: OfficialExtension }>> = {
  starchart: () => import('../official/starchart/index.ts'),
  chapters: () => import('../official/chapters/index.ts'),
  detective: () => import('../official/detective/index.ts'),
  voice: () => import('../official/voice/index.ts'),
  commerce: () => import('../official/commerce/index.ts'),
};

export async function loadOfficialCode(folder: string): Promise<OfficialExtension> {
  const { default: extension } = await insist(CODE[folder]!);
  return extension;
}
