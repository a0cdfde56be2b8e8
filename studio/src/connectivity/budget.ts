/** Limits the steps of a search, since a story can have endless paths. What lies beyond the limit stays unknown. */
export interface Budget {
  used: number;
  /** Set when a part of the search was left out. */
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
