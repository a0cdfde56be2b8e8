/** Story graphs can hold more paths than can ever be walked; what a budget refuses stays unknown. */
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
