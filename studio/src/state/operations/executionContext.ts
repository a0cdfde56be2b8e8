/** What a tool operation works with: the open work, its files, and who asked. */
import type { PloqSnapshot } from '#schema';
import type { TreeNode } from '#studio/platform/desktopBridge.ts';
import type { DocumentEditMeta } from '../document/commitDocumentEdit.ts';
import type { WorkChange } from '../document/openWork.ts';

/** Access to the open project's files by project path. Hidden folders can't be reached. */
export interface StudioFsBridge {
  readTextFile: (path: string) => Promise<string>;
  readTextFileIfExists: (path: string) => Promise<string | null>;
  readBinaryFileIfExists?: (path: string) => Promise<Uint8Array | null>;
  /** Writes a text. Keeps a copy of the old text, unless `madeFrom` shows that the caller knew it. */
  writeTextFile: (path: string, text: string, madeFrom?: string | null) => Promise<void>;
  /** Writes a text if the file still has the version `madeFrom`; else returns false. */
  writeTextIfUnchanged: (path: string, text: string, madeFrom: string | null) => Promise<boolean>;
  writeBinaryFile?: (path: string, bytes: Uint8Array) => Promise<void>;
  deletePath: (path: string) => Promise<void>;
  /** Empty for a missing folder. */
  listDirectory: (path: string) => Promise<{ name: string; isDirectory: boolean }[]>;
  /** Lists all that lies below a path at once. */
  readTree: (path: string) => Promise<TreeNode | null>;
}

export interface ApiCallerInfo {
  source: 'ui' | 'agent';
  id?: string;
  name?: string;
  taskId?: string;
}

export interface CommitMeta extends Pick<DocumentEditMeta, 'operationId' | 'coalesceKey' | 'undo' | 'save'> {
  /** Names the undo step. */
  description: string;
  chapterUnitId?: string;
}

export interface StudioExecutionContext {
  /** Empty when the page has no project folder. */
  projectRoot: string;
  getSnapshot: () => PloqSnapshot;
  /** Edits the work through the same functions as the author's own edits. If `change` throws, nothing changes. */
  edit: (change: WorkChange, meta: CommitMeta) => void;
  /** Like `edit`, but `updater` changes a draft of the work in place. Parts are copied when first read. */
  commitSnapshotPatch: (updater: (snapshot: PloqSnapshot) => void, meta: CommitMeta) => void;
  getActiveChapterIndex: () => number;
  fs: StudioFsBridge;
  caller: ApiCallerInfo;
  agentModelKey?: string;
  signal?: AbortSignal;
  log: (level: 'debug' | 'info' | 'warn' | 'error', message: string, detail?: unknown) => void;
}
