export * from './clock.ts';
export * from './timerScheduler.ts';
