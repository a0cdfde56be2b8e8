// Which files in a work are conversions that the studio has put beside their sources. Only such a one may give way to the next
// conversion of the same source, and only as long as nobody has touched it.
import { lstat } from 'node:fs/promises';
import { relative, sep } from 'node:path';
import { createQueues } from '../bridge/queue.ts';
import { ownPlace } from '../project/ownPlaces.ts';
import { nullWhenMissing, readJsonRecord, writeJson } from '../project/projectFs.ts';

interface Conversion {
  source: string;
  size: number;
  mtimeMs: number;
}

/** Memory sticks round times. */
const COARSEST_CLOCK_MS = 2000;

const inOrder = createQueues();

const listOf = (projectRoot: string): Promise<string> => ownPlace(projectRoot, '.HV/cache/conversions.json');
const pathIn = (projectRoot: string, path: string): string => relative(projectRoot, path).replaceAll(sep, '/');

/** By their paths in the work. */
const readConversions = async (list: string) =>
  ((await readJsonRecord(list)) ?? {}) as Record<string, Conversion | undefined>;

export async function isConversionOf(projectRoot: string, source: string, path: string): Promise<boolean> {
  const known = (await readConversions(await listOf(projectRoot)))[pathIn(projectRoot, path)];
  const state = await lstat(path).catch(nullWhenMissing);
  if (known?.source !== pathIn(projectRoot, source) || known.size !== state?.size) return false;
  return Math.abs(known.mtimeMs - state.mtimeMs) <= COARSEST_CLOCK_MS;
}

export function noteConversion(projectRoot: string, source: string, path: string): Promise<void> {
  return inOrder(projectRoot, async () => {
    const list = await listOf(projectRoot);
    const conversions = await readConversions(list);
    const { size, mtimeMs } = await lstat(path);
    conversions[pathIn(projectRoot, path)] = { source: pathIn(projectRoot, source), size, mtimeMs };
    await writeJson(list, conversions);
  });
}
