import { normalizeRootKey } from '../files/assetResolvers.ts';
import { openDocument, type OpenWork } from './openWork.ts';

const workIds = new Map<string, string>();
let noted: OpenWork | undefined;
const noteOpenedWork = () => {
  const { work } = openDocument;
  const { projectRoot, current } = work;
  // The author may change the id while the work is open.
  if (work === noted || !projectRoot || !current) return;
  workIds.set(normalizeRootKey(projectRoot), current.main.meta.bundleId);
  noted = work;
};
noteOpenedWork();
openDocument.subscribe(noteOpenedWork);

/**
 * One key for the work that was last open here in this folder. What waits for a work must not reach another one that has taken its
 * place.
 */
export function workKeyAt(projectRoot: string): string {
  const folder = normalizeRootKey(projectRoot);
  return `${workIds.get(folder)} ${folder}`;
}
