import { type AnimationKind, importPlayer } from '#core/drawing/players.ts';
import { fetchWhole, insist } from '../host/insist.ts';

const loads = new Map<AnimationKind, Promise<void>>();

/**
 * Loads the library that plays a kind of animation, with its WebAssembly file, into the browser's cache. The library
 * itself would give up on that file too soon.
 */
export function loadLibrary(kind: AnimationKind): Promise<void> {
  const load = loads.get(kind) ?? fetchLibrary(kind);
  loads.set(kind, load);
  load.catch(() => loads.delete(kind));
  return load;
}

async function fetchLibrary(kind: AnimationKind): Promise<void> {
  const { wasmAddress } = await insist(() => importPlayer(kind));
  await fetchWhole(wasmAddress);
}
