/** What uses a file of the project: whatever would follow it to another place. */
import { type PloqSnapshot, runtimeExtensionDisplayName } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { remapDetachedReferences } from '#studio/state/export/assetReferences.ts';
import { loadPackagingConfig } from '#studio/state/export/packagingConfig.ts';
import { followReference, refactorAssetPathsInSnapshot } from '#studio/state/files/renamedPaths.ts';
import { chapterHeading } from '../chapters/chapterTexts.ts';
import type { AssetPool } from './fileChanges.ts';

/** Every part of the work that can name files, with the author's name for it. */
const partsOf = ({ main, chapters, variables, ...extensions }: PloqSnapshot): [part: unknown, name: string][] => [
  [main.meta.gameCoverAssetId, translate('stage.boot_cover', '作品封面')],
  [main.meta.gameVideoAssetId, translate('stage.boot_video', '启动视频')],
  [main.loadingScreen, translate('canvas.start_screen', '开始画面')],
  ...chapters.flatMap((chapter, index): [unknown, string][] => [
    [
      chapter.coverImageAssetId,
      translate('left_sidebar.resources.cover_of', '「{name}」的封面', {
        name: chapterHeading(chapter, index, translate),
      }),
    ],
    ...[...chapter.scenes, ...chapter.interactions].map((node): [unknown, string] => [node, node.label]),
  ]),
  ...main.themes.map((theme): [unknown, string] => [theme, theme.name]),
  ...variables.props.map((prop): [unknown, string] => [prop, prop.name]),
  ...variables.importantInfo.map((variable): [unknown, string] => [variable, variable.displayName || variable.name]),
  [variables.changeToastDefaults, translate('places.state.label', '数值与道具')],
  [variables.starMap, translate('extensions.starchart.name', '星路图')],
  [extensions.officialExtensions, translate('places.extensions.label', '扩展')],
  ...(extensions.runtimeExtensions ?? []).map((extension): [unknown, string] => [
    extension,
    runtimeExtensionDisplayName(extension),
  ]),
];

/** Names what uses one of the files, or something in one of the folders. */
export async function usersOf({ work, projectRoot }: AssetPool, paths: readonly string[]): Promise<string[]> {
  const { current } = work;
  if (!current) return [];
  const changes = paths.map((path) => ({ oldRelPath: path, newRelPath: `.gone/${path}` }));
  const after = partsOf(refactorAssetPathsInSnapshot(current, changes).nextSnapshot);
  const users = partsOf(current).flatMap(([part, name], index) => (part === after[index]![0] ? [] : name));
  // An unreadable file of settings says nothing of its own, and whoever packages is told of it.
  const packaging = await loadPackagingConfig(projectRoot).catch(() => null);
  const isPackaged = remapDetachedReferences(packaging, (file) => followReference(file, changes)) !== packaging;
  return isPackaged ? [...users, translate('left_sidebar.packaging.title', '打包设置')] : users;
}
