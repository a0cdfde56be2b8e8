/*
 * Builds the macOS menu bar as plain data, then installs it with the one action handled here. The
 * template holds no functions, so its labels can be tested without a running application.
 * Installing walks the template and adds the click handler by item id; entries that name only a
 * role get no handler.
 */
import { say } from './language.ts';
import type { Application, MenuItem } from './runtime/index.ts';

const STUDIO_NAME = 'Vantoro.AI Studio';
const SEPARATOR: MenuItem = { type: 'separator' };
const roles = (...names: string[]): MenuItem[] => names.map((role) => ({ role }));

interface MenuInput {
  appName: string;
  isPackaged: boolean;
}

export function buildMacAppMenuTemplate({ appName, isPackaged }: MenuInput): MenuItem[] {
  // Installing finds this item by its id, so changing the id here alone would leave the item
  // without its action.
  const newWindow = { id: 'new-window', label: say('新建窗口'), accelerator: 'Command+Shift+N' };
  const editing = ['undo', 'redo'];
  const clipboard = ['cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'];
  const menus: MenuItem[] = [
    {
      label: appName.trim() || STUDIO_NAME,
      submenu: [
        ...roles('about'),
        SEPARATOR,
        ...roles('services'),
        SEPARATOR,
        ...roles('hide', 'hideOthers', 'unhide'),
        SEPARATOR,
        ...roles('quit'),
      ],
    },
    { label: say('文件'), submenu: [newWindow, SEPARATOR, ...roles('close')] },
    { label: say('编辑'), submenu: [...roles(...editing), SEPARATOR, ...roles(...clipboard)] },
    { label: say('窗口'), role: 'window', submenu: [...roles('minimize', 'zoom'), SEPARATOR, ...roles('front')] },
  ];
  if (!isPackaged) menus.push({ label: say('开发'), submenu: roles('toggleDevTools', 'reload') });
  return menus;
}

/** Passes the menu to the runtime on macOS. Other systems have only the pages' own top bar. */
export function installMacApplicationMenu(app: Application, input: MenuInput & { onNewWindow: () => void }): void {
  if (process.platform !== 'darwin') return app.setMenu(null);
  // Copies every item, since the separator object is shared between menus, and recurses because
  // the new-window item sits inside a submenu. A false condition spreads nothing.
  const withActions = (items: MenuItem[]): MenuItem[] =>
    items.map((item) => ({
      ...item,
      ...(item.id === 'new-window' && { click: input.onNewWindow }),
      ...(item.submenu && { submenu: withActions(item.submenu) }),
    }));
  app.setMenu(withActions(buildMacAppMenuTemplate(input)));
}
