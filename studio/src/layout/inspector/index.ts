export * from './inheritance.ts';
export * from './PropertyControlDispatcher.tsx';
export * from './InheritableSection.tsx';
export * from './InspectorSchemaRenderer.tsx';
export * from './declarative/controls/index.ts';
