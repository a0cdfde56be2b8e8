// Menus, the command palette, extensions and other views run these by their ids.
export * from './canvas.ts';
export * from './topBar.ts';
export * from './resourcePool.ts';
export * from './outline.ts';
