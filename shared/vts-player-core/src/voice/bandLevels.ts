/** Folds a microphone's spectrum into five raw bar levels from 0 to 1, the main voice band in the middle. */
export function voiceBandLevels(spectrum: ArrayLike<number>): number[] {
  const low = Math.max(0, (bandAverage(spectrum, 0, 2) - 22) / 180);
  const main = Math.max(0, (bandAverage(spectrum, 3, 8) - 18) / 190);
  const high = Math.max(0, (bandAverage(spectrum, 9, 15) - 15) / 160);
  const levels = [
    main * 0.38 + low * 0.12,
    main * 0.72 + low * 0.08,
    main,
    main * 0.72 + high * 0.08,
    main * 0.38 + high * 0.12,
  ];
  return levels.map((level) => Math.min(toThousandths(level), 1));
}

/** Averages the bins from `from` to `to` inclusive, as far as the spectrum has them. */
function bandAverage(spectrum: ArrayLike<number>, from: number, to: number): number {
  const bins = Array.from(spectrum).slice(from, to + 1);
  const sum = bins.reduce((total, bin) => total + (Number.isFinite(bin) ? bin : 0), 0);
  return bins.length > 0 ? sum / bins.length : 0;
}

export function toThousandths(level: number): number {
  return Math.round(level * 1000) / 1000;
}
