/** One condition on a view's context. The first of `equals`, `notEquals` and `truthy` that it has is the one tested. */
export interface WhenClause {
  key: string;
  equals?: unknown;
  notEquals?: unknown;
  truthy?: boolean;
}

export type EvalContext = Readonly<Record<string, unknown>>;

/** True when every clause holds; an absent list always does. */
export function evaluateWhen(when: readonly WhenClause[] | undefined, context: EvalContext): boolean {
  return (when ?? []).every((clause) => {
    const value = context[clause.key];
    if (clause.equals !== undefined) return value === clause.equals;
    if (clause.notEquals !== undefined) return value !== clause.notEquals;
    return Boolean(value) === (clause.truthy ?? true);
  });
}
