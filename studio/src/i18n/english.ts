/** Both English dictionaries in one module, so that an English page loads a single chunk. */
export { default as texts } from './en.json' with { type: 'json' };
export { default as reports } from './en.reports.json' with { type: 'json' };
