/** The errors and warnings of player pages in the studio's frames: console output and uncaught errors. */
import { PLAYER_CONSOLE_SOURCE } from '#core';

export interface PreviewDiagnostic {
  level: 'error' | 'warn';
  text: string;
  timestamp: number;
}

export const MAX_DIAGNOSTICS = 200;

let diagnostics: PreviewDiagnostic[] = [];

function keep({ data }: MessageEvent<{ source?: unknown; level?: unknown; args?: unknown } | null>): void {
  if (data?.source !== PLAYER_CONSOLE_SOURCE || (data.level !== 'error' && data.level !== 'warn')) return;
  const text = [data.args].flat().map(formatArg).join(' ').trim();
  if (text)
    diagnostics = [{ level: data.level, text, timestamp: Date.now() } as const, ...diagnostics].slice(
      0,
      MAX_DIAGNOSTICS,
    );
}

function formatArg(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value);
  const { __type, name = 'Error', message = '' } = value as { __type?: string; name?: string; message?: string };
  if (__type === 'Error') return `${name}: ${message}`;
  try {
    return JSON.stringify(value);
  } catch {
    // JSON can't represent a value that contains itself.
    return Object.prototype.toString.call(value);
  }
}

/** Starts collecting, before the first player page opens: tools ask only after an error has happened. */
export const collectPreviewDiagnostics = (): void => window.addEventListener('message', keep);

/** Newest first. */
export const getRecentPreviewDiagnostics = (limit: number, level?: PreviewDiagnostic['level']): PreviewDiagnostic[] =>
  diagnostics.filter((entry) => !level || entry.level === level).slice(0, limit);

export const clearPreviewDiagnostics = (): void => void (diagnostics = []);
