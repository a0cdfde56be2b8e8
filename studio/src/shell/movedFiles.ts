/*
 * Keeps stored file paths in line with the files on the disk. Loading the module registers a
 * follower that passes reported moves on to modules with paths of their own. Inside the work, one
 * hook respells names from the folder tree, and the other applies moves found in the move log.
 * Both hooks skip a work without a project folder and start again when they are given another
 * work.
 */
import { useEffect } from 'react';
import { nameFinder, type PloqSnapshot } from '#schema';
import { followMove } from '#studio/layout/assets/fileChanges.ts';
import { flattenFiles } from '#studio/layout/assets/fsTree.ts';
import { treeOf } from '#studio/layout/assets/useLocalFsTree.ts';
import type { OpenWork } from '#studio/state/document/openWork.ts';
import { findInterruptedMoves } from '#studio/state/files/moveLog.ts';
import { pathFollowers } from '#studio/state/files/pathFollowers.ts';
import { spellAsOnDisk } from '#studio/state/files/renamedPaths.ts';

const warn = (error: unknown) => console.warn('[movedFiles] 引用未能更新', error);

/** Updates file paths that are stored outside the work. */
pathFollowers.add((projectRoot, changes) => {
  // The modules are loaded only when files move, and all three imports start at once.
  const followers = [
    import('#studio/image-editor/core/host.ts'),
    import('#studio/layout/stage/presets/presetFiles.ts'),
    import('#studio/state/export/packagingConfig.ts'),
  ];
  // Each follower has its own chain, so one that fails to load or to update is logged and the
  // others still finish. Nothing is returned, so the caller can't wait for them.
  for (const follower of followers)
    follower.then(({ followMovedFiles }) => followMovedFiles(projectRoot, changes)).catch(warn);
});

/** Spells file names in the work as on the disk, also after another system or program has changed them. */
export function useDiskSpelling(work: OpenWork): void {
  useEffect(() => {
    const { projectRoot } = work;
    if (!projectRoot) return undefined;
    const files = treeOf(projectRoot);
    const follow = () => {
      const { tree } = files.state.get();
      // The tree may not have been read yet; a later change of it calls this again.
      if (!tree) return;
      const findFile = nameFinder(flattenFiles(tree).map(({ relativePath }) => relativePath));
      const spell = (state: PloqSnapshot) => spellAsOnDisk(state, findFile);
      work.edit(spell, { undo: 'lasting', coalesceKey: 'disk-spelling', save: 'waits' });
    };
    // Needed besides the subscription, which reports later changes only: the tree may already be
    // there.
    follow();
    // The returned function ends the subscription, or a work that was replaced would go on being
    // edited.
    return files.subscribe(follow);
  }, [work]);
}

/** Updates the work after file moves during which the studio ended. */
export function useInterruptedMoves(work: OpenWork): void {
  useEffect(() => {
    const { projectRoot } = work;
    if (!projectRoot) return;
    // The callback keeps the work and folder it started with, so a late answer still goes to the
    // work it was asked for.
    findInterruptedMoves(projectRoot)
      .then((moves) => moves.forEach(({ at, changes }) => followMove({ work, projectRoot }, at, changes)))
      .catch(warn);
  }, [work]);
}
