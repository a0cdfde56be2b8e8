import { decodeBase64ToBytes, uint8ToBase64 } from '#studio/platform/base64.ts';
import type { ProjectBridge } from '#studio/platform/desktopBridge.ts';
import { joinProjectRelativePath } from '../files/projectPaths.ts';
import type { StudioFsBridge } from './executionContext.ts';

/** Gives access to one project's files. Calls name the project, so the main process can refuse links out of it. */
export function createStudioFsBridge(projectRoot: string): Required<StudioFsBridge> {
  const desktop = globalThis.vantoroDesktop?.project;
  const place = (path: string) => joinProjectRelativePath(projectRoot, path);
  const requireDesktop = (action = '读写'): ProjectBridge => {
    if (!desktop) throw new Error(`当前环境不支持本地文件${action}`);
    return desktop;
  };
  const readTree = async (path: string) => (await desktop?.readDirTreeIfExists(place(path), projectRoot)) ?? null;

  return {
    readTextFile: async (path) => requireDesktop().readTextFile(place(path), projectRoot),
    readTextFileIfExists: async (path) => (await desktop?.readTextFileIfExists(place(path), projectRoot)) ?? null,
    readBinaryFileIfExists: async (path) => {
      try {
        const base64 = await desktop?.readBinaryFileIfExists(place(path), projectRoot);
        return typeof base64 === 'string' ? decodeBase64ToBytes(base64) : null;
      } catch {
        // Callers treat a file that can't be read as missing.
        return null;
      }
    },
    writeTextFile: async (path, text, madeFrom) =>
      requireDesktop().writeTextFile(place(path), text, projectRoot, madeFrom),
    writeTextIfUnchanged: async (path, text, madeFrom) =>
      requireDesktop().writeTextIfUnchanged(place(path), text, madeFrom, projectRoot),
    writeBinaryFile: async (path, bytes) =>
      requireDesktop().writeBinaryFile(place(path), uint8ToBase64(bytes), projectRoot),
    deletePath: async (path) => requireDesktop('删除').deletePath(place(path), projectRoot),
    listDirectory: async (path) => {
      const tree = await readTree(path);
      return tree?.isDir ? tree.children.map(({ name, isDir }) => ({ name, isDirectory: isDir })) : [];
    },
    readTree,
  };
}
