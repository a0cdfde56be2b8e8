export { ExtensionApiReferenceDialog } from './ExtensionApiReferenceDialog.tsx';
export { HelpExtensionDocsDialog } from './HelpExtensionDocsDialog.tsx';
