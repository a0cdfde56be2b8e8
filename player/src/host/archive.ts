import { strFromU8, unzipSync } from 'fflate';
import { ingestPloqEntries, type PloqSnapshot } from '#schema';
import { fetchWhole } from './insist.ts';

/** Reads the work from the export's archive, for when `bundle.json` can't be loaded. */
export async function readArchive(reason: Error): Promise<PloqSnapshot> {
  const { status, body } = await fetchWhole('./bundle.ploq', 'no-cache');
  if (status >= 400) throw reason;
  const files = unzipSync(new Uint8Array(await body.arrayBuffer()), {
    filter: ({ name }) => /\.(json|md)$/.test(name),
  });
  const texts = Object.entries(files).map(([name, bytes]) => [name, strFromU8(bytes)]);
  return ingestPloqEntries(Object.fromEntries(texts));
}
