import { CommandRegistry } from './commands.ts';
import { DialogRegistry } from './dialogs.ts';
import { MenuRegistry } from './menus.ts';
import { NodeComponentRegistry, PanelRegistry, StatusBarRegistry } from './views.ts';

// Everything the workbench shows or runs is a contribution in one of these, the studio's own as well as the extensions'.
export const nodeComponentRegistry = new NodeComponentRegistry();
export const commandRegistry = new CommandRegistry();
export const dialogRegistry = new DialogRegistry();
export const panelRegistry = new PanelRegistry();
export const statusBarRegistry = new StatusBarRegistry();
export const menuRegistry = new MenuRegistry();
