// Which files in a work are conversions that the studio has put beside their sources. Only such a one may give way to the next
// conversion of the same content, and only as long as nobody has touched it: scenes may show it long after its source has gone.
import { relative, sep } from 'node:path';
import { createQueues } from '../bridge/queue.ts';
import { ownPlace } from '../project/ownPlaces.ts';
import { readJsonRecord, writeJson } from '../project/projectFs.ts';
import { digestSource } from './mediaArtifacts.ts';
import { computeFileSha256 } from './mediaFiles.ts';

/** By their paths in the work. */
type Conversions = Record<string, { source: string; sourceSha256?: string; sha256: string } | undefined>;

const inOrder = createQueues();

const listOf = (projectRoot: string): Promise<string> => ownPlace(projectRoot, '.HV/cache/conversions.json');
const readConversions = async (list: string) => ((await readJsonRecord(list)) ?? {}) as Conversions;
const pathIn = (projectRoot: string, path: string): string => relative(projectRoot, path).replaceAll(sep, '/');

/** `earlier` is made of what lay at the source's path before, or painted on since. So is a file of that name without a note. */
export async function compareConversion(
  projectRoot: string,
  source: string,
  path: string,
): Promise<'same' | 'earlier' | 'foreign'> {
  const known = (await readConversions(await listOf(projectRoot)))[pathIn(projectRoot, path)];
  if (known && known.source !== pathIn(projectRoot, source)) return 'foreign';
  if (known?.sourceSha256 !== (await digestSource(projectRoot, source))) return 'earlier';
  return known.sha256 === (await computeFileSha256(path)) ? 'same' : 'earlier';
}

export function noteConversion(projectRoot: string, source: string, path: string): Promise<void> {
  return inOrder(projectRoot, async () => {
    const list = await listOf(projectRoot);
    const conversions = await readConversions(list);
    conversions[pathIn(projectRoot, path)] = {
      source: pathIn(projectRoot, source),
      sourceSha256: await digestSource(projectRoot, source),
      sha256: await computeFileSha256(path),
    };
    await writeJson(list, conversions);
  });
}
