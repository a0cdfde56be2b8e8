import { logMoves } from '#studio/state/files/moveLog.ts';
import { pathFollowers } from '#studio/state/files/pathFollowers.ts';

/** What lies outside the work and names its files follows them, also when that part of the studio has not been used yet. */
pathFollowers.add((projectRoot, changes) => {
  const warn = (error: unknown) => console.warn('[movedFiles] 引用未能更新', error);
  logMoves(projectRoot, changes).catch(warn);
  const followers = [
    import('#studio/image-editor/core/host.ts'),
    import('#studio/layout/stage/presets/presetFiles.ts'),
    import('#studio/state/export/packagingConfig.ts'),
  ];
  for (const follower of followers)
    follower.then(({ followMovedFiles }) => followMovedFiles(projectRoot, changes)).catch(warn);
});
