import { CommandRegistry } from './commands.ts';
import { DialogRegistry } from './dialogs.ts';
import { MenuRegistry } from './menus.ts';
import { NodeComponentRegistry, PanelRegistry, StatusBarRegistry } from './views.ts';

// The studio and its extensions register here what the workbench shows and runs.
export const nodeComponentRegistry = new NodeComponentRegistry();
export const commandRegistry = new CommandRegistry();
export const dialogRegistry = new DialogRegistry();
export const panelRegistry = new PanelRegistry();
export const statusBarRegistry = new StatusBarRegistry();
export const menuRegistry = new MenuRegistry();
