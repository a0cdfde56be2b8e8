import { normalizeRootKey } from '../files/assetResolvers.ts';
import { openDocument, type OpenWork } from './openWork.ts';

/** By folder, the ids of the work that was last open there. The author may change its id, and then discard that. */
const workIds = new Map<string, Set<string>>();
let noted: OpenWork | undefined;
const noteOpenedWork = () => {
  const { work } = openDocument;
  const { projectRoot, current } = work;
  if (!projectRoot || !current) return;
  const folder = normalizeRootKey(projectRoot);
  const id = current.main.meta.bundleId;
  const known = workIds.get(folder);
  if (known && (work === noted || known.has(id))) known.add(id);
  else workIds.set(folder, new Set([id]));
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
  const [firstId] = workIds.get(folder) ?? [];
  return `${firstId} ${folder}`;
}
