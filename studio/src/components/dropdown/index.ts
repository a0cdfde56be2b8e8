export * from './popupLayer.ts';
export * from './PopupShutter.tsx';
export * from './DropdownMenuList.tsx';
export * from './DropdownMenu.tsx';
