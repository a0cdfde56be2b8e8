export * from './IconFont.tsx';
export * from './IconPicker.tsx';
