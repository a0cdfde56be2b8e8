/** One line of the benchmark table: a figure that must not exceed its limit. */
export interface BenchRow {
  name: string;
  limit: number;
  /** Said behind the figure; without one it is a ratio against a reference that the row measures itself. */
  unit?: string;
  run(): Promise<number> | number;
}

/** The shortest of several runs in milliseconds: what else the machine does can only make a run longer. */
export async function fastest(runs: number, work: () => unknown): Promise<number> {
  let best = Infinity;
  for (let i = 0; i < runs; i++) {
    const start = performance.now();
    await work();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}
