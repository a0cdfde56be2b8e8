export * from './bufferedEdit.ts';
export * from './DebouncedFields.tsx';
export * from './SliderInput.tsx';
export * from './choices.tsx';
export * from './RowSelect.tsx';
export * from './colors.ts';
export * from './ColorPickerInput.tsx';
export * from './UnityDurationInput.tsx';
