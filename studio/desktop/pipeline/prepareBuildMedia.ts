import { extname } from 'node:path';
import type { Fields } from '../bridge/records.ts';
import type { BuildCancelToken } from './buildCancellation.ts';

/** How a source file becomes a file of the build. */
export interface PreparedBuildMedia {
  targetExt: string;
  /** The source's own ending, for files that are copied as they are. */
  rawExt: string;
  /** Keys the build cache together with the source's digest. */
  cacheOptions: Record<string, unknown>;
  /** Answers nothing when the source itself is to be copied. */
  process(projectRoot: string, notify: (message: string) => void): Promise<BuildArtifact | undefined>;
}
export interface BuildArtifact {
  path: string;
  result: { usedEncoder: string };
}

export type PrepareBuildMedia = (
  sourcePath: string,
  relativePath: string,
  options: Fields,
  cancelToken: BuildCancelToken,
) => Promise<PreparedBuildMedia>;

/** Files of every kind go into the build as they are. */
export const prepareBuildMedia: PrepareBuildMedia = async (_sourcePath, relativePath) => {
  const ending = extname(relativePath).toLowerCase();
  return {
    targetExt: ending,
    rawExt: ending,
    cacheOptions: { mediaKind: 'other', targetExt: ending, operation: 'audio-v2' },
    async process(_projectRoot, notify) {
      notify('正在打包资源...');
      return undefined;
    },
  };
};
