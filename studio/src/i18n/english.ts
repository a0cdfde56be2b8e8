/** One file to fetch for an English page. */
export { default as texts } from './en.json' with { type: 'json' };
export { default as reports } from './en.reports.json' with { type: 'json' };
