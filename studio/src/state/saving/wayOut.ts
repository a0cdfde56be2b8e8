/** A disk may sleep, and a share may never answer again: no click waits for them without a word. */
import { translate } from '#studio/i18n/language.tsx';
import { ask } from '#studio/registries/ask.ts';

const PATIENCE_MS = 5000;
/** For an author who has chosen to wait. */
const LONGER_PATIENCE_MS = 30_000;

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * Gives the result of a call that waits for a disk, or what the author has chosen instead; what comes late is dropped. `choose`
 * says what is waited for, until its signal takes the question back. Undefined is the answer of who goes on waiting.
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

/** Null also for an author who no longer waits for the folder. */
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
