export * from './playback.ts';
export * from './template.ts';
