import type { DialogComponent, DialogOptions, DialogProps, DialogPush } from '#studio/components/dialog/dialogs.tsx';
import { Registry } from './Registry.ts';

export interface DialogDescriptor {
  id: string;
  component: DialogComponent;
}

let dialogPush: DialogPush | null = null;

/** Called by the root view with the function that opens dialogs, so that code outside components can open them too. */
export function setDialogPush(push: DialogPush | null): void {
  dialogPush = push;
}

export class DialogRegistry extends Registry<DialogDescriptor> {
  /** Opens the dialog on top of the others and returns its instance id. */
  open(id: string, props: DialogProps = {}, options?: DialogOptions): string {
    const dialog = this.get(id);
    if (!dialog) throw new Error(`弹窗未注册：${id}`);
    if (!dialogPush) throw new Error('DialogProvider 尚未就绪：dialogRegistry.open 必须在 App 挂载之后调用');
    return dialogPush(dialog.component, props, options);
  }
}
