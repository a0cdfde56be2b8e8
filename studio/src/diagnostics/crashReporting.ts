/** Reports the page's errors to the main process. Also sends what the page shows, in case the page itself crashes. */
import type { Fields, PageCrashReport } from '#studio/platform/desktopBridge.ts';
import { getRecentLogs } from './consoleLog.ts';

const CONTEXT_PUSH_INTERVAL_MS = 3000;
const BREADCRUMB_COUNT = 40;
/** The same failure is reported only once in this time. */
const DEDUPE_WINDOW_MS = 60_000;
const MAX_REMEMBERED = 100;

let context: Fields = {};
let hasContextChanged = false;

/** Notes what the page shows now, for crash reports. Never pass the author's own texts: reports leave the machine. */
export function updateCrashContext(changes: Fields): void {
  context = { ...context, ...changes };
  hasContextChanged = true;
}

/** Starts reporting uncaught errors. Does nothing in a plain browser. Returns a function that stops the reports. */
export function installCrashReporting(): () => void {
  const bridge = globalThis.vantoroDesktop;
  if (!bridge) return () => undefined;

  const listening = new AbortController();
  const { signal } = listening;
  const pushContext = () => {
    hasContextChanged = false;
    bridge.updateCrashContext({ ...context, breadcrumbs: getRecentLogs(BREADCRUMB_COUNT) });
  };
  const timer = setInterval(() => hasContextChanged && pushContext(), CONTEXT_PUSH_INTERVAL_MS);
  signal.addEventListener('abort', () => clearInterval(timer));

  window.addEventListener(
    'error',
    ({ error, filename, lineno, colno }) => {
      // Some browser warnings, such as the one about a ResizeObserver loop, come as events without an error.
      if (error) reportRendererError(toError(error), { source: filename, line: lineno, column: colno });
    },
    { signal },
  );
  window.addEventListener(
    'unhandledrejection',
    ({ reason }) => report({ kind: 'renderer-unhandled-rejection', ...describe(toError(reason)) }),
    { signal },
  );
  // This event doesn't bubble, so the window gets it only in the capture phase.
  window.addEventListener('webglcontextlost', reportLostContext, { signal, capture: true });
  window.addEventListener(
    'pagehide',
    () => {
      clearInterval(timer);
      pushContext();
    },
    { signal },
  );
  return () => listening.abort();
}

export function reportRendererError(error: Error, detail: Fields = {}): void {
  report({ kind: 'renderer-error', ...describe(error), detail });
}

function reportLostContext({ target }: Event): void {
  const { width, height } = target as HTMLCanvasElement;
  report({
    kind: 'webgl-context-lost',
    reason: 'webglcontextlost',
    message: 'WebGL 上下文丢失（显卡驱动重置或显存不足）',
    detail: { canvasWidth: width, canvasHeight: height },
  });
}

function report(input: PageCrashReport): void {
  const reportCrash = globalThis.vantoroDesktop?.reportCrash;
  if (!reportCrash || !shouldReport(`${input.kind}|${input.message ?? ''}`)) return;
  const detail = { ...input.detail, context, breadcrumbs: getRecentLogs(BREADCRUMB_COUNT) };
  // If reporting fails, the error is dropped: as an unhandled rejection it would be reported in turn.
  reportCrash({ ...input, occurredAt: input.occurredAt ?? Date.now(), detail }).catch(() => undefined);
}

const sentAt = new Map<string, number>();

function shouldReport(signature: string): boolean {
  const now = Date.now();
  const isRecent = (time: number | undefined) => time !== undefined && now - time < DEDUPE_WINDOW_MS;
  if (isRecent(sentAt.get(signature))) return false;
  sentAt.set(signature, now);
  if (sentAt.size > MAX_REMEMBERED) {
    for (const [known, time] of sentAt) if (!isRecent(time)) sentAt.delete(known);
  }
  return true;
}

const toError = (value: unknown): Error => (value instanceof Error ? value : new Error(String(value)));
const describe = ({ name, message, stack }: Error) => ({ reason: name, message, stack });
