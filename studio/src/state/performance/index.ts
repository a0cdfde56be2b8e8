export * from './knobs.ts';
export * from './PerformanceSettingsDialog.tsx';
export { initPerfProfile } from './profile.ts';
