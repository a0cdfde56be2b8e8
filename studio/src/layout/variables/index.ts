export * from './VariablesAndPropsPane.tsx';
export * from './VariablesEditorPane.tsx';
export * from './ItemsEditorPane.tsx';
export * from './ChangeToastSection.tsx';
export * from './InventoryEmptyState.tsx';
export { makeNewProp, makeNewVar } from '#studio/state/edits/inventory.ts';
export * from './VariablesPanel.tsx';
