export * from './badges.tsx';
export * from './handleHover.tsx';
export * from './InteractionNode.tsx';
export * from './SceneNode.tsx';
export * from './StoryNode.tsx';
export { MapViewContext } from './mapView.ts';
