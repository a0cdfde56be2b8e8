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

/** The id with which a work was last opened here in this folder. What waits for one must not reach another that takes its place. */
export const workIdAt = (projectRoot: string): string | undefined => workIds.get(normalizeRootKey(projectRoot));
