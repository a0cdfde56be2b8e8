/*
 * Turns two snapshots of a work into the display names of what changed between them. Each snapshot
 * is flattened into parts, the two lists are matched by key, and the values of matching parts are
 * compared by identity. An edit must therefore replace the objects it touches and keep the others,
 * or it is missed or reported too widely.
 */
import { type PloqSnapshot, runtimeExtensionDisplayName } from '#schema';
import { translate } from '#studio/i18n/language.tsx';

type Part = [part: unknown, name: string, id?: string];

/** Lists a work's parts with their names. A chapter that the compared work lacks is one part, an equal one none. */
function partsOf({ main, chapters, variables, ...others }: PloqSnapshot, compared: PloqSnapshot): Part[] {
  const partsOfChapter = (chapter: PloqSnapshot['chapters'][number]): Part[] => {
    const { scenes, interactions, connections, coverImageAssetId, ...settings } = chapter;
    const { unitId, title, label } = settings;
    const name = title || label;
    // Destructuring builds a new settings object on each call, which would never be identical to
    // the other side's, so its JSON text is compared instead.
    const heading: Part = [JSON.stringify(settings), name, unitId];
    if (!compared.chapters.some((other) => other.unitId === unitId)) return [heading];
    const cover = translate('left_sidebar.resources.cover_of', '「{name}」的封面', { name });
    return [
      heading,
      [coverImageAssetId, cover, `${unitId} cover`],
      ...[...scenes, ...interactions].map((node): Part => [node, node.label, node.id]),
      [connections, name, `${unitId} connections`],
    ];
  };
  return [
    [main.meta.gameCoverAssetId, translate('stage.boot_cover', '作品封面')],
    [main.meta.gameVideoAssetId, translate('stage.boot_video', '启动视频')],
    [main.loadingScreen, translate('canvas.start_screen', '开始画面')],
    ...chapters.filter((chapter) => !compared.chapters.includes(chapter)).flatMap(partsOfChapter),
    ...main.themes.map((theme): Part => [theme, theme.name, theme.id]),
    ...variables.props.map((prop): Part => [prop, prop.name, prop.id]),
    ...variables.importantInfo.map((one): Part => [one, one.displayName || one.name, `variable ${one.name}`]),
    [variables.changeToastDefaults, translate('places.state.label', '数值与道具')],
    [variables.starMap, translate('extensions.starchart.name', '星路图')],
    [others.officialExtensions, translate('places.extensions.label', '扩展')],
    ...(others.runtimeExtensions ?? []).map((one): Part => [one, runtimeExtensionDisplayName(one), one.id]),
    [others.markdown, translate('undo.text', '文稿')],
  ];
}

/** Names the parts that differ. If parts were added or removed, names only these. */
export function changedNames(before: PloqSnapshot, after: PloqSnapshot): string[] {
  // A part without an id is keyed by its translated name, so these names must differ from each
  // other: of two parts with one key, the Map keeps the later.
  const byId = (parts: Part[]) => new Map(parts.map((part) => [part[2] ?? part[1], part]));
  const [old, now] = [byId(partsOf(before, after)), byId(partsOf(after, before))];
  const moved = [...old, ...now].filter(([id]) => !old.has(id) || !now.has(id));
  // When nothing moved, both maps have the same keys, so the lookup in `old` succeeds. A scene
  // relabelled from A to B is reported as B.
  const changed = moved.length > 0 ? moved : [...now].filter(([id, [part]]) => old.get(id)![0] !== part);
  return changed.map(([, [, name]]) => name);
}
