/** Colours as plain values, where CSS variables can't be read: colour fields, drawings, a work's defaults. */
export const STUDIO_TOKEN = {
  panel: '#1c1c1e',
  muted: '#8e8e93',
  accent: '#f2f2f7',
  accent2: '#e5e5ea',
  ok: '#30d158',
  /** Time limits. */
  warn: '#ffd60a',
  /** Marks connections that no viewer can take, or that lead to a dead end. */
  err: '#ff453a',
} as const;
