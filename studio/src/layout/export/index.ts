export { AndroidPackageDialog } from './android/AndroidPackageDialog.tsx';
export { DesktopPackageDialog } from './desktop/DesktopPackageDialog.tsx';
export { ExportProgressDialog } from './web/ExportProgressDialog.tsx';
