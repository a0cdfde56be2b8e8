/** Caches compiled extensions in the browser, so that opening a work doesn't compile unchanged ones again. */
import { jsonDigest } from '#studio/state/files/assetFiles.ts';
import type { SourceReader } from './bundler.ts';

const STORE = 'compiled-extensions';
const MOST_KEPT = 100;

interface Kept<Result> {
  /** The files that the compile has read or found missing. The result is valid while none of them changes. */
  inputs: [path: string, digest: string][];
  result: Result;
}

/** Gives the cached result or compiles. `identity` stands for the compiler, the extension and the options. */
export async function compileUnlessKept<Result>(
  identity: readonly unknown[],
  read: SourceReader,
  compile: (read: SourceReader) => Promise<Result>,
): Promise<Result> {
  const store = await globalThis.caches?.open(STORE).catch(() => undefined);
  if (!store) return compile(read);
  const address = `/${STORE}/${await jsonDigest(identity)}`;
  const kept = await findKept<Result>(store, address, read).catch(() => undefined);
  if (kept) return kept.result;

  const inputs = new Map<string, string>();
  const result = await compile(async (path) => {
    const text = await read(path);
    inputs.set(path, await jsonDigest(text));
    return text;
  });
  // If this fails, as on a full disk, the next opening compiles again.
  await keep(store, address, { inputs: [...inputs], result }).catch(() => undefined);
  return result;
}

/** Gives the cached entry unless an input has changed. Throws on a damaged entry, which the compile replaces. */
async function findKept<Result>(store: Cache, address: string, read: SourceReader): Promise<Kept<Result> | undefined> {
  const kept = (await (await store.match(address))?.json()) as Kept<Result> | undefined;
  const isSame = async ([path, digest]: Kept<Result>['inputs'][number]) =>
    (await jsonDigest(await read(path))) === digest;
  return kept && (await Promise.all(kept.inputs.map(isSame))).every(Boolean) ? kept : undefined;
}

async function keep(store: Cache, address: string, kept: Kept<unknown>): Promise<void> {
  await store.put(address, Response.json(kept));
  for (const old of (await store.keys()).slice(0, -MOST_KEPT)) await store.delete(old);
}
