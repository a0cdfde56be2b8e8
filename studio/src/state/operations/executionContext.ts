/** What a tool operation works with: the open work, its files, and who asked. */
import type { PloqSnapshot } from '#schema';
import type { TreeNode } from '#studio/platform/desktopBridge.ts';

/** Files of the open project by their path inside it; the system folder is out of reach. */
export interface StudioFsBridge {
  readTextFile: (path: string) => Promise<string>;
  readTextFileIfExists: (path: string) => Promise<string | null>;
  /** Absent, like the write beside it, where only texts can be reached. */
  readBinaryFileIfExists?: (path: string) => Promise<Uint8Array | null>;
  writeTextFile: (path: string, text: string) => Promise<void>;
  writeBinaryFile?: (path: string, bytes: Uint8Array) => Promise<void>;
  deletePath: (path: string) => Promise<void>;
  /** Empty for a missing folder. */
  listDirectory: (path: string) => Promise<{ name: string; isDirectory: boolean }[]>;
  /** All that lies below a path, in one read: for walks. */
  readTree: (path: string) => Promise<TreeNode | null>;
}

export interface ApiCallerInfo {
  source: 'ui' | 'agent';
  id?: string;
  name?: string;
  taskId?: string;
}

export interface CommitMeta {
  /** Names the undo step. */
  description: string;
  chapterUnitId?: string;
  operationId?: string;
  /** Consecutive edits with the same key become one undo step. */
  coalesceKey?: string;
}

export interface StudioExecutionContext {
  /** Empty when the page has no project folder. */
  projectRoot: string;
  getSnapshot: () => PloqSnapshot;
  /** The only way to change the work. The updater changes a copy in place; when it throws, nothing happened. */
  commitSnapshotPatch: (updater: (snapshot: PloqSnapshot) => void, meta: CommitMeta) => void;
  getActiveChapterIndex: () => number;
  fs: StudioFsBridge;
  caller: ApiCallerInfo;
  agentModelKey?: string;
  signal?: AbortSignal;
  log: (level: 'debug' | 'info' | 'warn' | 'error', message: string, detail?: unknown) => void;
}
