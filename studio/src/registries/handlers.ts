// Callbacks for built-in commands and other views. The view that owns a behaviour registers its callbacks here.
import type { TreeNode } from '#studio/platform/desktopBridge.ts';

/** Holds the callbacks registered last. A command whose callback is missing does nothing. */
function createHandlerHolder<Handlers>() {
  let installed: Partial<Handlers> = {};
  return {
    get: () => installed,
    /**
     * Returns a function that removes the callbacks again. An unmounting view must call it, or the callbacks keep the
     * view's data in memory.
     */
    set: (handlers: Partial<Handlers>) => {
      installed = handlers;
      return () => {
        if (installed === handlers) installed = {};
      };
    },
  };
}

/** The exit from which a connection was dragged onto the empty canvas. */
export interface ConnectSource {
  nodeId: string;
  handleId: string;
}

export interface CanvasCommandHandlers {
  onAddNode: (
    kind: 'scene' | 'interaction',
    connectSource?: ConnectSource,
    position?: { x: number; y: number },
  ) => void;
  /** Brings nodes into view that are about to be drawn. */
  onShowNodes: (nodeIds: string[]) => void;
  onDeleteNode: (nodeId: string) => void;
  onDeleteNodes: (nodeIds: string[]) => void;
  onAddBranch: (nodeId: string) => void;
  onBatchZoneMusic: (nodeIds: string[]) => void;
  onBatchGroupName: (nodeIds: string[]) => void;
}

type Run = () => void;

export interface TopBarCommandHandlers {
  closeProject: Run;
  openFolder: Run;
  revealProjectFolder: Run;
  newWindow: Run;
  openPloq: Run;
  recycleBin: Run;
  downloadPloq: Run;
  exportBuildDist: Run;
  packageAndroid: Run;
  clearProject: Run;
  setLangZh: Run;
  setLangEn: Run;
  openSettings: (section?: string) => void;
  openAccountCenter: (section?: string) => void;
  shortcuts: Run;
  mcpConfig: Run;
  canvasAssetKeys: Run;
  performance: Run;
  about: Run;
  changeDraftsLocation: Run;
  extensionDocs: Run;
  extensionApiReference: Run;
  uiComponentsGallery: Run;
  openLogFolder: Run;
  resetOnboarding: Run;
}

/** The row of the asset tree whose context menu is open. `node` is null for the tree's empty space. */
export interface ResourcePoolCommandContext {
  node: TreeNode | null;
  depth: number;
}

type RunOnAsset = (context: ResourcePoolCommandContext) => void;

export interface ResourcePoolCommandHandlers {
  onAddToChat: RunOnAsset;
  onTranscodeMedia: RunOnAsset;
  onRemoveImageBackground: (context: ResourcePoolCommandContext, mode: 'black' | 'white') => void;
  onNewFolder: RunOnAsset;
  onCopy: RunOnAsset;
  onPaste: RunOnAsset;
  onRename: RunOnAsset;
  onRevealInFileManager: RunOnAsset;
  onCopyPath: RunOnAsset;
  onCopyAbsolutePath: RunOnAsset;
  onDelete: RunOnAsset;
}

export interface OutlineCommandHandlers {
  onDeleteChapter: (chapterIndex: number) => void;
}

export const { get: getCanvasCommandHandlers, set: setCanvasCommandHandlers } =
  createHandlerHolder<CanvasCommandHandlers>();
export const { get: getTopBarCommandHandlers, set: setTopBarCommandHandlers } =
  createHandlerHolder<TopBarCommandHandlers>();
export const { get: getResourcePoolCommandHandlers, set: setResourcePoolCommandHandlers } =
  createHandlerHolder<ResourcePoolCommandHandlers>();
export const { get: getOutlineCommandHandlers, set: setOutlineCommandHandlers } =
  createHandlerHolder<OutlineCommandHandlers>();
