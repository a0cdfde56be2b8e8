// The studio learns what a runtime extension declares from the syntax of its entry: it never runs that code.
import { babelParse } from '@vue/compiler-sfc';

export const parseEntry = (source: string, options: { tokens?: boolean; errorRecovery?: boolean } = {}) =>
  babelParse(source, { sourceType: 'module', plugins: ['typescript', 'decorators-legacy'], ...options });

export type ParsedEntry = ReturnType<typeof parseEntry>;
export type Statement = ParsedEntry['program']['body'][number];
export type Expression = Extract<Statement, { type: 'ExpressionStatement' }>['expression'];
