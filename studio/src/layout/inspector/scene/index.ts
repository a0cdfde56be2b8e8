export * from './SceneNodeComponent.tsx';
