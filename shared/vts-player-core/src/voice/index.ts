export { voiceBandLevels } from './bandLevels.ts';
export * from './levelDisplay.ts';
export * from './billingKeyNeed.ts';
