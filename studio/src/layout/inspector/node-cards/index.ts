export * from './AddComponentMenu.tsx';
export * from './CinematicFxEditor.tsx';
export * from './zoneMusic.ts';
export * from './nodeGroup.tsx';
export * from './contributedSchemas.ts';
