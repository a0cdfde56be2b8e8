export * from './animatedRaster.ts';
