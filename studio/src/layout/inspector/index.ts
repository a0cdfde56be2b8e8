export type * from './schema.ts';
export * from './InspectorHelpPopover.tsx';
export * from './UnityComponent.tsx';
