import type { ComponentType } from 'react';
import { Registry } from './Registry.ts';

/** Any dialog view, whatever its own properties; the dialog stack adds `open` and the closing handlers. */
export type DialogComponent = ComponentType<never>;
export type DialogProps = Readonly<Record<string, unknown>>;

export interface DialogDescriptor {
  id: string;
  component: DialogComponent;
}

export interface DialogOptions {
  /** Names the instance: while it is open, a second one under the same name is not added. */
  id?: string;
  zIndex?: number;
}

export type DialogPush = (component: DialogComponent, props: DialogProps, options?: DialogOptions) => string;

let dialogPush: DialogPush | null = null;

/** The root view lends the dialog stack to code outside components. */
export function setDialogPush(push: DialogPush | null): void {
  dialogPush = push;
}

export function getDialogPush(): DialogPush | null {
  return dialogPush;
}

export class DialogRegistry extends Registry<DialogDescriptor> {
  /** Opens the dialog on top of the others and gives its instance id. */
  open(id: string, props: DialogProps = {}, options?: DialogOptions): string {
    const dialog = this.get(id);
    if (!dialog) throw new Error(`弹窗未注册：${id}`);
    if (!dialogPush) throw new Error('DialogProvider 尚未就绪：dialogRegistry.open 必须在 App 挂载之后调用');
    return dialogPush(dialog.component, props, options);
  }
}
