/*
 * Registers one panel for the left side when the host activates the extension, with MyPanel as its
 * content.
 */
import type { ExtensionHostApi, TranslateFn } from 'vts-extension-sdk';
import { MyPanel } from './MyPanel';

export function activate(host: ExtensionHostApi): void {
  host.panelRegistry.register({
    id: '__EXT_ID__.panel.hello',
    side: 'left',
    order: 100,
    icon: '★',
    // A function, so the caller supplies the translator when it needs the label.
    getLabel: (t: TranslateFn) => t('__EXT_ID__.panel.hello', '你好面板'),
    render: MyPanel,
  });
}
