export * from './RowSelect.tsx';
export * from './AddComponentMenu.tsx';
