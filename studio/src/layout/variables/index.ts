export * from './VariablesAndPropsPane.tsx';
export * from './VariablesEditorPane.tsx';
export * from './ItemsEditorPane.tsx';
export * from './ChangeToastSection.tsx';
export * from './InventoryEmptyState.tsx';
export * from './VariablesPanel.tsx';
