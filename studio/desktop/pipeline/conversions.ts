// Remembers which files in a work are the studio's own conversions. The next conversion of the same content may replace
// such a file, as long as nobody has changed it. Other files stay, since scenes may still show them.
import { relative, sep } from 'node:path';
import { createQueues } from '../bridge/queue.ts';
import { ownPlace } from '../project/ownPlaces.ts';
import { readJsonRecord, writeJson } from '../project/projectFs.ts';
import { digestSource } from './mediaArtifacts.ts';
import { computeFileSha256 } from './mediaFiles.ts';

/** By the converted file's path. */
type Conversions = Record<string, { source: string; sourceSha256?: string; sha256: string } | undefined>;

const inOrder = createQueues();

const listOf = (projectRoot: string): Promise<string> => ownPlace(projectRoot, '.HV/cache/conversions.json');
const readConversions = async (list: string) => ((await readJsonRecord(list)) ?? {}) as Conversions;
const pathIn = (projectRoot: string, path: string): string => relative(projectRoot, path).replaceAll(sep, '/');

/**
 * Compares the file at `path` with the conversion noted for it. "earlier": made from other content of this source, or
 * changed since. "foreign": made from another source, or never noted, so that it may show another picture.
 */
export async function compareConversion(
  projectRoot: string,
  source: string,
  path: string,
): Promise<'same' | 'earlier' | 'foreign'> {
  const known = (await readConversions(await listOf(projectRoot)))[pathIn(projectRoot, path)];
  if (known?.source !== pathIn(projectRoot, source)) return 'foreign';
  if (known.sourceSha256 !== (await digestSource(projectRoot, source))) return 'earlier';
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
