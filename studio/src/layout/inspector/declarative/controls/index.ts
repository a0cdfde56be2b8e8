export * from './fieldControl.ts';
export * from './TypedFieldControls.tsx';
export * from './ChoiceFieldControls.tsx';
export * from './AssetPickerFieldControl.tsx';
export * from './TimeoutModeControl.tsx';
export * from './timeout.ts';
export * from './PresetChipRow.tsx';
