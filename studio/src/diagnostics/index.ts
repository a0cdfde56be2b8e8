export { clearLogs, getRecentLogs } from './consoleLog.ts';
export { installCrashReporting, reportRendererError, updateCrashContext } from './crashReporting.ts';
