export * from './hostProfiles.ts';
export * from './catalog.ts';
export * from './officialRecords.ts';
export * from './officialResultVariables.ts';
export * from './activeViews.ts';
export * from './adoption.ts';
export type { ExtensionPlanDiagnostic } from './diagnostics.ts';
export * from './plan.ts';
export * from './voiceHealing.ts';
