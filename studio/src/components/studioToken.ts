/** Colours as plain values, where CSS variables can't be read: colour fields, drawings, a work's defaults. */
export const STUDIO_TOKEN = {
  panel: '#1c1c1e',
  muted: '#8e8e93',
  /** Focus and selection. */
  accent: '#f2f2f7',
  /** Interaction nodes and group names. */
  accent2: '#e5e5ea',
  /** The start of a story, and drops that are accepted. */
  ok: '#30d158',
  /** Endings and time limits. */
  warn: '#ffd60a',
  /** Failures, refused drops and what no player can reach. */
  err: '#ff453a',
} as const;
