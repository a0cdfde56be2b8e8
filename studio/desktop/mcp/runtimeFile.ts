// The file through which the MCP server script finds the running studio.
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writePrivateFile } from '../project/strictWrite.ts';

export const PROTOCOL_VERSION = 2;
/** Tells the MCP server script where the file lies: clients may pass on too little of the environment to guess it. */
export const RUNTIME_FILE_VARIABLE = 'VANTORO_BRIDGE_FILE';

export interface RuntimeInfo {
  protocolVersion: number;
  pid: number;
  port: number;
  token: string;
  appInstanceId: string;
  createdAt: number;
}

export const runtimeFilePath = (userDataFolder: string): string =>
  join(userDataFolder, 'runtime', 'studio-bridge-v2.json');

/** Null when the file is missing or damaged. */
export function readRuntimeInfo(file: string): RuntimeInfo | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as RuntimeInfo | null;
  } catch {
    return null;
  }
}

/** Only the user can read the file, since its token gives access to every work. */
export const writeRuntimeInfo = (file: string, info: RuntimeInfo): Promise<void> =>
  writePrivateFile(file, JSON.stringify(info, null, 2));

/** Deletes the file synchronously, since a process that is ending waits for nothing. */
export function removeRuntimeInfo(file: string, shouldGo: (info: RuntimeInfo) => boolean): void {
  const info = readRuntimeInfo(file);
  try {
    if (info && shouldGo(info)) rmSync(file, { force: true });
  } catch (error) {
    console.warn('[mcpBridge] 未能删除运行时文件:', error);
  }
}

export function isOfEndedProcess({ pid }: Pick<RuntimeInfo, 'pid'>): boolean {
  try {
    process.kill(pid, 0);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'EPERM';
  }
}
