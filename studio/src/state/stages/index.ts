/** Edits of stages as plain functions, for the stage editor and the tool operations alike. */
export * from './endings.ts';
export * from './loadingScreen.ts';
export * from './newStickers.ts';
export * from './optionNames.ts';
export * from './outputs.ts';
export * from './stageData.ts';
export * from './stickers.ts';
export * from './insertion.ts';
