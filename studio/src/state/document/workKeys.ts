import { normalizeRootKey } from '../files/assetResolvers.ts';
import { openDocument, type OpenWork } from './openWork.ts';

/** The ids of the work last open in each folder. There may be several: the author may change a work's id. */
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

/** Returns a key for the work last open in this folder. A different work in the same folder has a different key. */
export function workKeyAt(projectRoot: string): string {
  const folder = normalizeRootKey(projectRoot);
  const [firstId] = workIds.get(folder) ?? [];
  return `${firstId} ${folder}`;
}
