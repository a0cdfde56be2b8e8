/**
 * A condition on a value of the context. Of `equals`, `notEquals` and `truthy`, only the first one that is set counts.
 */
export interface WhenClause {
  key: string;
  equals?: unknown;
  notEquals?: unknown;
  truthy?: boolean;
}

export type EvalContext = Readonly<Record<string, unknown>>;

/** Whether all clauses hold. True without any clauses. */
export function evaluateWhen(when: readonly WhenClause[] | undefined, context: EvalContext): boolean {
  return (when ?? []).every((clause) => {
    const value = context[clause.key];
    if (clause.equals !== undefined) return value === clause.equals;
    if (clause.notEquals !== undefined) return value !== clause.notEquals;
    return Boolean(value) === (clause.truthy ?? true);
  });
}
