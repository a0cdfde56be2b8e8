export * from './knobs.ts';
export { initPerfProfile } from './profile.ts';
