/** Mentions of the stickers on a work's stages. */
import { canEndStory } from '#core';
import {
  type EndingType,
  EndingTypeSchema,
  type PloqScene,
  type PloqSnapshot,
  type StageEntity,
  type UniversalStageData,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { resolveEditorEndingStage, type StageAddress } from '#studio/state/stages/endings.ts';
import { withMentionKeys } from './keys.ts';
import { describedAs, fenced, firstThose, type MentionProvider, needleOf, noted } from './provider.ts';
import { normalizeStickerMentionToken, type StickerScope, stickerScopeLabel } from './stickers.ts';
import { STICKER_TYPE_LABELS } from '#studio/state/stages/stickerTypeLabels.ts';

/**
 * What all stickers of one stage have in common, spread into each of their locations.
 */
interface Host {
  /** Absent for the stages of the whole work. */
  chapterIndex?: number;
  chapterLabel: string;
  /**
   * The id of an interaction or scene, or the fixed "default-ending" or "loading" for the stages
   * of the whole work. Both default endings share one `nodeId`, so only `slot` tells them apart.
   */
  nodeId: string;
}

interface StickerLocation extends Host {
  /**
   * "interaction", "loading", or "ending-" or "default-" with the variant, such as
   * "ending-victory". One scene can have a page for each variant, so `nodeId` alone doesn't name a
   * stage.
   */
  slot: string;
  scopeLabel: string;
  entity: StageEntity;
}

/** Gives the stickers their keys. In a copied chapter all names are the same, so ids tell the stickers apart. */
const withKeys = (locations: readonly StickerLocation[]) =>
  withMentionKeys(
    locations.map((location) => ({
      ...location,
      id: [location.nodeId, location.entity.id],
      name: [location.scopeLabel, location.entity.name],
    })),
  );

/** Gives the mention of a sticker on the edited stage; undefined on a preset, which isn't part of the work. */
export function stickerMention(
  snapshot: PloqSnapshot,
  { targetType, targetId, endingVariant = 'failure' }: StageAddress,
  stickerId: string,
): string | undefined {
  // Turns the target type of an address into the slot names that `collectStickerLocations` gives,
  // so the two must be changed together. A type that isn't listed gives undefined, which equals no
  // slot, and so no mention is made.
  const slots: Partial<Record<string, string>> = {
    interaction: 'interaction',
    ending: `ending-${endingVariant}`,
    'ending-default': `default-${endingVariant}`,
    loading: 'loading',
  };
  // Node ids are compared only within chapters: the stages of the whole work have fixed ids, which
  // needn't equal `targetId`.
  const isMeant = ({ slot, chapterIndex, nodeId, entity }: StickerLocation) =>
    slot === slots[targetType] && (chapterIndex === undefined || nodeId === targetId) && entity.id === stickerId;
  // The whole list gets its keys before one sticker is picked, as in `search`, so that a sticker
  // has the same key in both places.
  const sticker = withKeys(collectStickerLocations(snapshot)).find(isMeant);
  return sticker && `@sticker/${sticker.key}`;
}

/** Lists all stickers, also those of ending pages that nobody has edited yet: the work doesn't store such pages. */
function collectStickerLocations(snapshot: PloqSnapshot): StickerLocation[] {
  const { chapters, main } = snapshot;
  // A stage that is missing gives no locations, so callers needn't check for it.
  const on = (stage: UniversalStageData | undefined, host: Host, slot: string, scope: StickerScope) =>
    (stage?.entities ?? []).map((entity) => ({ ...host, slot, scopeLabel: stickerScopeLabel(scope), entity }));
  const variants = EndingTypeSchema.options;
  // For the default endings the variant also serves as `targetId`, since no scene stands behind
  // them.
  const shownEnding = (targetType: 'ending' | 'ending-default', targetId: string, endingVariant: EndingType) =>
    resolveEditorEndingStage(snapshot, { targetType, targetId, endingVariant }, (key) => translate(key, key));
  return [
    ...chapters.flatMap((chapter, chapterIndex) => {
      const hostOf = (nodeId: string) => ({ chapterIndex, chapterLabel: chapter.label, nodeId });
      const onEnding = (scene: PloqScene, variant: EndingType) => {
        const { id, label, endingStage } = scene;
        // A stored page is listed for either variant, whatever the scene's ending type. One that
        // isn't stored is added only for the variant with which the scene can end the story: a
        // scene of type "victory" without stored pages gives its victory page and no failure page.
        const isShown = scene.endingType === variant && canEndStory(snapshot, scene);
        const stage = endingStage?.[variant] ?? (isShown ? shownEnding('ending', id, variant) : undefined);
        return on(stage, hostOf(id), `ending-${variant}`, { kind: 'ending', label, variant });
      };
      return [
        ...chapter.interactions.flatMap(({ id, label, stage }) =>
          on(stage, hostOf(id), 'interaction', { kind: 'interaction', label }),
        ),
        ...chapter.scenes.flatMap((scene) => variants.flatMap((variant) => onEnding(scene, variant))),
      ];
    }),
    ...variants.flatMap((variant) =>
      on(
        shownEnding('ending-default', variant, variant),
        { chapterLabel: '全局默认', nodeId: 'default-ending' },
        `default-${variant}`,
        { kind: 'ending-default', variant },
      ),
    ),
    ...on(main.loadingScreen?.stage, { chapterLabel: '全局', nodeId: 'loading' }, 'loading', { kind: 'loading' }),
  ];
}

/**
 * Normalized like the parts of a mention, so a sticker named "Rain Drop" is found by "rain_drop".
 * Neither form can contain a "/", on which `isFound` relies.
 */
const formsOf = ({ scopeLabel, entity }: StickerLocation) =>
  [scopeLabel, entity.name].map((text) => normalizeStickerMentionToken(text).toLowerCase());

function isFound(location: StickerLocation, needle: string): boolean {
  const [scope = '', name = ''] = formsOf(location);
  // With a slash inside the needle, both parts must match, each anywhere in its form; "scope/"
  // matches all stickers of that scope. A needle that begins with a slash goes on to the next
  // check, where "/rain" finds names that begin with "rain". An empty needle finds every sticker.
  const slash = needle.lastIndexOf('/');
  if (slash > 0) return scope.includes(needle.slice(0, slash)) && name.includes(needle.slice(slash + 1));
  return `${scope}/${name}`.includes(needle) || location.entity.id.toLowerCase().includes(needle);
}

const typeLabel = ({ type }: StageEntity) => translate(`stage_labels.type_${type}`, STICKER_TYPE_LABELS[type]);

/**
 * Must come out the same in `search` and `resolve`, which finds the sticker again by it. Node and
 * slot are part of it because an entity's id alone needn't be unique across stages.
 */
const idOf = ({ nodeId, slot, entity }: StickerLocation) => `sticker:${nodeId}:${slot}:${entity.id}`;

export const StickerMentionProvider: MentionProvider<{ entityId: string }> = {
  id: 'sticker',
  title: '画面贴片',

  async search(query, context) {
    const needle = needleOf(query);
    const active = context.getActiveChapterIndex();
    const isKey = ({ key }: { key: string }) => key.toLowerCase() === needle;
    // Keys are made before the filter, so they don't change with what the author has typed.
    const found = withKeys(collectStickerLocations(context.getSnapshot())).filter(
      (location) => isKey(location) || isFound(location, needle),
    );
    // The three orderings run from the weakest to the strongest: an exact key comes before an
    // exact "scope/name", and that before the active chapter. Changing their order changes which
    // offer stands first.
    const nearest = firstThose(found, ({ chapterIndex }) => chapterIndex === active);
    const named = firstThose(nearest, (location) => formsOf(location).join('/') === needle);
    return firstThose(named, isKey).map((location) => {
      const { scopeLabel, chapterLabel, entity } = location;
      return {
        id: idOf(location),
        label: translate('agent.mention.sticker', '贴片·{name}', { name: entity.name }),
        description: [scopeLabel, typeLabel(entity), `Z:${entity.zIndex}`, chapterLabel].filter(Boolean).join(' · '),
        kind: 'sticker',
        insertText: `@sticker/${location.key}`,
        payloadRef: { entityId: entity.id },
      };
    });
  },

  async resolve(candidate, context) {
    // Looked up in the current snapshot and not by name, so a sticker renamed since it was offered
    // is still found and described as it is now.
    const location = collectStickerLocations(context.getSnapshot()).find((each) => idOf(each) === candidate.id);
    if (!location) return noted(candidate, `贴片 ${candidate.payloadRef.entityId} 数据不存在（可能已被删除）`);
    const { chapterIndex, chapterLabel, scopeLabel, nodeId, slot, entity } = location;
    const { x, y, w, h, rotation } = entity.transform;
    // Compared with undefined, because 0 is the index of the first chapter.
    const isInChapter = chapterIndex !== undefined;
    return describedAs('sticker', `贴片: ${entity.name}`, [
      `### 🧩 画面贴片：${entity.name} (${entity.id})`,
      '',
      `- 所属画面：${isInChapter ? `${chapterLabel} / ` : ''}${scopeLabel}`,
      `- 宿主节点：nodeId=${nodeId}${isInChapter ? `，chapterIndex=${chapterIndex}` : ''}，舞台槽=${slot}`,
      `- 贴片类型：${STICKER_TYPE_LABELS[entity.type]} (${entity.type})`,
      `- 渲染层级 zIndex：${entity.zIndex}`,
      `- 布局：${entity.layoutMode === 'layout' ? '排版模式（位置由排列参数计算）' : '自由模式'} / 定位基准 ${entity.anchorMode}`,
      `- 几何 transform：x=${x}, y=${y}, w=${w}, h=${h}, rotation=${rotation}`,
      `- 文本内容：${entity.visual.text || '（无）'}`,
      `- 默认显隐：${entity.defaultVisibility ?? 'visible'}，时间窗：${describeTimeWindow(entity)}`,
      '',
      '**完整配置 JSON**（可用舞台工具按 nodeId + entityId 精确修改）：',
      fenced('json', JSON.stringify(entity, null, 2)),
    ]);
  },
};

/**
 * An end of -1 stands for the end of the stage: from 2 to -1 gives "2s ~ 画面结束", and from 2 to 5
 * gives "2s ~ 5s".
 */
function describeTimeWindow({ timeWindow }: StageEntity): string {
  if (!timeWindow) return '全时段';
  return `${timeWindow.from}s ~ ${timeWindow.to === -1 ? '画面结束' : `${timeWindow.to}s`}`;
}
