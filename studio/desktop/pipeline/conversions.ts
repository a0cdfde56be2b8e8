// Which files in a work are conversions that the studio has put beside their sources. Only such a one may give way to the next
// conversion of the same source, and only as long as nobody has touched it.
import { relative, sep } from 'node:path';
import { createQueues } from '../bridge/queue.ts';
import { ownPlace } from '../project/ownPlaces.ts';
import { readJsonRecord, writeJson } from '../project/projectFs.ts';
import { computeFileSha256 } from './mediaFiles.ts';

/** By their paths in the work. */
type Conversions = Record<string, { source: string; sha256: string } | undefined>;

const inOrder = createQueues();

const listOf = (projectRoot: string): Promise<string> => ownPlace(projectRoot, '.HV/cache/conversions.json');
const readConversions = async (list: string) => ((await readJsonRecord(list)) ?? {}) as Conversions;
const pathIn = (projectRoot: string, path: string): string => relative(projectRoot, path).replaceAll(sep, '/');

export async function isConversionOf(projectRoot: string, source: string, path: string): Promise<boolean> {
  const known = (await readConversions(await listOf(projectRoot)))[pathIn(projectRoot, path)];
  return known?.source === pathIn(projectRoot, source) && known.sha256 === (await computeFileSha256(path));
}

export function noteConversion(projectRoot: string, source: string, path: string): Promise<void> {
  return inOrder(projectRoot, async () => {
    const list = await listOf(projectRoot);
    const conversions = await readConversions(list);
    conversions[pathIn(projectRoot, path)] = {
      source: pathIn(projectRoot, source),
      sha256: await computeFileSha256(path),
    };
    await writeJson(list, conversions);
  });
}
