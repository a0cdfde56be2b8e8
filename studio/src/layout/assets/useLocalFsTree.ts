import { useMemo, useSyncExternalStore } from 'react';
import { getCloudDraftManifest, subscribeCloudDraftManifests } from '#studio/state/downloads/cloudDrafts.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { followNewCut } from '#studio/state/edits/newCuts.ts';
import { isMediaFile } from '#studio/state/files/assetKinds.ts';
import { forgetThumbnail } from '#studio/state/media/thumbnails.ts';
import { markProjectFileRewritten } from '#studio/state/saving/projectFileUrl.ts';
import { createSignalStore, type SignalStore } from '#studio/platform/signalStore.ts';
import { flattenFiles, type FsFolder, isSameFsTree, mergeCloudPendingNodes } from './fsTree.ts';
import { classifyWebmTree } from './webmKinds.ts';

/** Skips "build" for speed: no view shows the exports in this folder. */
const UNSHOWN_FOLDERS = ['build'];
const STORY = /^(?:main\.json$|chapters\/)/;

interface LocalTree {
  tree: FsFolder | null;
  /** True until the first reading ends, even if it fails. */
  loading: boolean;
}

/** The files of one project, read once for all views that show them, and again when they change. */
class ProjectTree {
  readonly state: SignalStore<LocalTree> = createSignalStore<LocalTree>({ tree: null, loading: true });
  #viewers = 0;
  #reads = 0;
  #stopWatching: (() => void) | undefined;
  /** Modification times by path. Deleted files stay listed, since a newer version may take their place later. */
  readonly #writtenAt = new Map<string, number>();
  readonly #projectRoot: string;

  constructor(projectRoot: string) {
    this.#projectRoot = projectRoot;
  }

  subscribe = (listener: () => void): (() => void) => {
    const unsubscribe = this.state.subscribe(listener);
    if (this.#viewers++ === 0) {
      this.#stopWatching = globalThis.vantoroDesktop?.project.onDirChanged(() => void this.refresh());
      void this.refresh();
    }
    return () => {
      unsubscribe();
      if (--this.#viewers === 0) this.#stopWatching?.();
    };
  };

  refresh = async (): Promise<void> => {
    const read = ++this.#reads;
    const { tree: held } = this.state.get();
    let tree = held;
    try {
      const project = globalThis.vantoroDesktop?.project;
      const found = await project?.readDirTree(this.#projectRoot, UNSHOWN_FOLDERS);
      // If the project's drive is unplugged, its folder seems to be empty. The last tree then stays.
      const isThere = found?.isDir && (found.children.length > 0 || (await project?.pathExists(this.#projectRoot)));
      if (isThere) tree = await classifyWebmTree(this.#projectRoot, found);
    } catch {
      // The last tree stays until the next reading.
    }
    if (read !== this.#reads) return;
    if (tree && tree !== held) this.#noteRewrittenMedia(tree);
    if (tree && !held) void this.#followUnseenCuts(tree);
    this.state.set((state) => (!state.loading && isSameFsTree(tree, state.tree) ? state : { tree, loading: false }));
  };

  /**
   * Asks the author about scenes whose video is newer than the story and has another length, as after a change while
   * the work was closed.
   */
  async #followUnseenCuts(tree: FsFolder): Promise<void> {
    const files = flattenFiles(tree);
    const savedAt = Math.max(...files.map(({ relativePath, mtimeMs = 0 }) => (STORY.test(relativePath) ? mtimeMs : 0)));
    const { work } = openDocument;
    if (work.projectRoot !== this.#projectRoot) return;
    for (const { name, relativePath, mtimeMs = 0 } of files)
      if (mtimeMs > savedAt && isMediaFile(name)) await followNewCut(work, relativePath);
  }

  /** Gives replaced media a new address. Under the old one the page would go on showing its cached copy. */
  #noteRewrittenMedia(tree: FsFolder): void {
    const rewritten = flattenFiles(tree).filter(({ name, relativePath, mtimeMs = 0 }) => {
      const before = this.#writtenAt.get(relativePath) ?? mtimeMs;
      this.#writtenAt.set(relativePath, mtimeMs);
      return mtimeMs !== before && isMediaFile(name);
    });
    for (const { relativePath } of rewritten) {
      const { duration } = forgetThumbnail(this.#projectRoot, relativePath);
      markProjectFileRewritten(this.#projectRoot, relativePath);
      const { work } = openDocument;
      if (work.projectRoot === this.#projectRoot) void followNewCut(work, relativePath, duration);
    }
  }
}

const trees = new Map<string, ProjectTree>();

/** The shared tree of a project folder. It follows the disk only while a view subscribes. */
export function treeOf(projectRoot: string): ProjectTree {
  const tree = trees.get(projectRoot) ?? new ProjectTree(projectRoot);
  trees.set(projectRoot, tree);
  return tree;
}

const NO_TREE: LocalTree = { tree: null, loading: false };
const nothing = () => undefined;
const noSubscription = () => nothing;

/** The files of a project folder, and those of a cloud draft that aren't downloaded yet. */
export function useLocalFsTree(projectRoot: string | null): LocalTree & { refresh: () => Promise<void> } {
  const source = projectRoot ? treeOf(projectRoot) : null;
  const { tree, loading } = useSyncExternalStore(
    source?.subscribe ?? noSubscription,
    source?.state.get ?? (() => NO_TREE),
  );
  const draft = useSyncExternalStore(subscribeCloudDraftManifests, () =>
    projectRoot ? getCloudDraftManifest(projectRoot) : null,
  );
  const shown = useMemo(() => {
    if (!tree || !projectRoot || !draft) return tree;
    const pending = Object.entries(draft.assets).filter(([, asset]) => !asset.downloaded);
    return mergeCloudPendingNodes(tree, projectRoot, new Map(pending));
  }, [tree, projectRoot, draft]);
  return { tree: shown, loading, refresh: source?.refresh ?? (() => Promise.resolve()) };
}
