export { pushLog, clearLogs, getRecentLogs, setMaxLogs, useConsoleLog, type ConsoleLine } from './consoleLog.ts';
export { installCrashReporting, reportRendererError, updateCrashContext } from './crashReporting.ts';
