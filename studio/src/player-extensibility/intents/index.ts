export * from './remoteMatching.ts';
export * from './audioUpload.ts';
export * from './OptionIntentEditor.tsx';
