export type * from './schema.ts';
export * from './paths.ts';
export * from './context.ts';
export * from './InspectorHelpPopover.tsx';
export * from './UnityComponent.tsx';
export * from './PropertyRow.tsx';
