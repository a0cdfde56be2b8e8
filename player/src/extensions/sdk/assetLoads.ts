/** `sdk.assets.load`: loads whole files into memory, and warns when they take too much of it for a phone. */
import type { Caller } from './caller.ts';
import { type Player, Refusal } from './player.ts';

const SOFT_BUDGET_MB = 64;

/** How many bytes all extensions together have loaded during the present node. */
const accounts = new WeakMap<Player, { scope: string | null; bytes: number }>();

/** Loads a file. The load ends when the calling view is unmounted. A load over the budget causes only a warning. */
export async function loadAsset(caller: Caller, reference: string): Promise<ArrayBuffer> {
  const player = caller.reach();
  const address = caller.activation.addressOf(reference);
  if (!address) throw new Refusal('INVALID_TARGET', `找不到素材「${reference}」`);
  const scope = player.moment().execution.nodeExecutionId;
  const known = accounts.get(player);
  const account = known?.scope === scope ? known : { scope, bytes: 0 };
  accounts.set(player, account);

  const answer = await fetch(address, { signal: caller.signal });
  if (!answer.ok) throw new Error(`素材「${reference}」无法读取（${answer.status}）`);
  const content = await answer.arrayBuffer();
  const isOver = () => account.bytes > SOFT_BUDGET_MB * 2 ** 20;
  const wasOver = isOver();
  account.bytes += content.byteLength;
  if (isOver() && !wasOver) {
    const { id } = caller.activation.extension;
    console.warn(`扩展 ${id} 读入「${reference}」后，本节点读入内存的素材超过了 ${SOFT_BUDGET_MB} MB`);
  }
  return content;
}
