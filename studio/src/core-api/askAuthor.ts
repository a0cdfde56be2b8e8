import type { ConfirmDialogProps } from '#studio/components/dialog/ConfirmDialog.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { AUTHOR_ANSWER_MS } from '../../desktop/bridge/mcp.ts';

type Question = Omit<ConfirmDialogProps, 'open' | 'isUnasked' | 'onConfirm' | 'onCancel'>;

/** Asks on behalf of an outside client, which has no confirmation step of its own. No answer in time is a no. */
export function askAuthor({ onAlwaysAllow, ...question }: Question): Promise<boolean> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const waiting = new AbortController();
  return new Promise<boolean>((answer) => {
    const dialog = {
      ...question,
      isUnasked: true,
      onConfirm: () => answer(true),
      onCancel: () => answer(false),
      onAlwaysAllow: () => {
        onAlwaysAllow?.();
        answer(true);
      },
    };
    dialogRegistry.open('builtin.dialog.confirm', dialog, { signal: waiting.signal });
    timer = setTimeout(() => answer(false), AUTHOR_ANSWER_MS);
  }).finally(() => {
    clearTimeout(timer);
    // Closes the question after a time-out, when a yes would do nothing.
    waiting.abort();
  });
}
