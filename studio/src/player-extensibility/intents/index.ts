export * from './remoteMatching.ts';
export * from './audioUpload.ts';
export * from './OptionIntentEditor.tsx';
export * from './verdict.ts';
export * from './IntentTestBenchVerdict.tsx';
export * from './IntentTestBench.tsx';
export * from './expansion.ts';
export * from './backend.ts';
