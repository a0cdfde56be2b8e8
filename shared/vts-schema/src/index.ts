export * from './ploq/reading.ts';
export * from './ploq/stage-motion.ts';
export * from './ploq/stage-animation.ts';
export * from './ploq/stage-behaviour.ts';
export * from './ploq/system-variables.ts';
export * from './ploq/stage.ts';
