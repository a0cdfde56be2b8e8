// Parses the entry of a runtime extension. The studio reads its declarations from the syntax, and never runs the code.
import { babelParse } from '@vue/compiler-sfc';

export const parseEntry = (source: string, options: { tokens?: boolean; errorRecovery?: boolean } = {}) =>
  babelParse(source, { sourceType: 'module', plugins: ['typescript', 'decorators-legacy'], ...options });

export type ParsedEntry = ReturnType<typeof parseEntry>;
export type Statement = ParsedEntry['program']['body'][number];
export type Expression = Extract<Statement, { type: 'ExpressionStatement' }>['expression'];
