export * from './InteractionNodeComponent.tsx';
