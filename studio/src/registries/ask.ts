import type { ConfirmDialogProps } from '#studio/components/dialog/ConfirmDialog.tsx';
import { dialogRegistry } from './registries.ts';

export type Question = Omit<ConfirmDialogProps, 'open' | 'onConfirm' | 'onCancel'>;

/** Asks the author in a dialog. Returns whether they agreed. A question aborted by its signal counts as refused. */
export const ask = ({ onAlwaysAllow, ...question }: Question, signal?: AbortSignal): Promise<boolean> =>
  new Promise((answer) => {
    const refuse = () => answer(false);
    if (signal?.aborted) return refuse();
    signal?.addEventListener('abort', refuse);
    const allowAlways = () => {
      onAlwaysAllow?.();
      answer(true);
    };
    const answers = { onConfirm: () => answer(true), onCancel: refuse, onAlwaysAllow: allowAlways };
    dialogRegistry.open('builtin.dialog.confirm', { ...question, ...answers }, { signal });
  });
