export * from './InteractionLayerCards.tsx';
export * from './InteractionLayerMenu.tsx';
