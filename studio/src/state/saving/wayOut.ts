/** Lets the author stop waiting when a disk or network share doesn't respond. */
import { translate } from '#studio/i18n/language.tsx';
import { ask } from '#studio/registries/ask.ts';

const PATIENCE_MS = 5000;
/** The time until the author is asked again. */
const LONGER_PATIENCE_MS = 30_000;

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * Waits for a call that needs a disk. If it takes long, `choose` asks the author, and the choice is returned instead.
 * `choose` returns undefined to go on waiting; its signal closes the question when the call ends.
 */
export async function orWayOut<Result, Choice>(
  call: Promise<Result>,
  choose: (signal: AbortSignal) => Promise<Choice | undefined>,
): Promise<Result | Choice> {
  const settled = new AbortController();
  const settle = () => settled.abort();
  call.then(settle, settle);
  for (let patience = PATIENCE_MS; ; patience = LONGER_PATIENCE_MS) {
    await Promise.race([call, sleep(patience)]);
    const choice = settled.signal.aborted ? undefined : await choose(settled.signal);
    if (settled.signal.aborted) return call;
    if (choice !== undefined) return choice;
  }
}

/** Waits for a folder to open; null if the author stops waiting. */
export const openOrGiveUp = <Opened>(folder: string, opening: Promise<Opened | null>): Promise<Opened | null> =>
  orWayOut(opening, async (signal) => {
    const question = {
      title: translate('save.waiting.title', '文件夹还没有响应'),
      message: translate('save.waiting.opening', '还在等待 {folder}。磁盘可能正在启动，或者网络已断开。', { folder }),
      confirmLabel: translate('save.waiting.give_up', '不再等待'),
      cancelLabel: translate('save.waiting.wait', '继续等待'),
    };
    return (await ask(question, signal)) ? null : undefined;
  });
