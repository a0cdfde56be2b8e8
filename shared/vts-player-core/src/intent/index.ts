export * from './text.ts';
export * from './match.ts';
export * from './acceptance.ts';
export * from './question.ts';
