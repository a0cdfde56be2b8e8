/** Limits the steps of a search, since a story can have endless paths. What lies beyond the limit stays unknown. */
export interface Budget {
  used: number;
  /** Set when the budget has refused something. */
  incomplete: boolean;
}

export function consumeBudget(budget: Budget, limit: number): boolean {
  if (budget.used >= limit) {
    budget.incomplete = true;
    return false;
  }
  budget.used += 1;
  return true;
}
