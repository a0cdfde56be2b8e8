/*
 * Adds, changes and removes the stickers of a stage, and sets a sticker's polygon. Adding and
 * updating take much the same path: media references are checked first; then, inside one undoable
 * change, implied settings are filled in, targets and receivers are checked against the draft, and
 * the sticker is parsed by `StageEntitySchema` before it is stored. After the change, the files it
 * names are looked up, which can only add warnings. The full sticker is returned to the caller,
 * while the model gets the description from `describeEntity`.
 */
import { z } from 'zod';
import {
  buttonSizeFromThemes,
  buttonVisualFromThemes,
  findAssetInAnyTree,
  FlowGlowConfigSchema,
  nextStageEntityZIndex,
  normalizeVisual,
  type PloqSnapshot,
  type PloqTheme,
  type StageEntity,
  StageEntitySchema,
  type StageEntityType,
  type StageNumericInput,
  StagePolygonConfigSchema,
  stageVariableScope,
  type StageVisualConfig,
  type UniversalStageData,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { copyRecord } from '#studio/state/edits/records.ts';
import { walkAssetIdFields } from '#studio/state/export/assetReferences.ts';
import { isFullAddress } from '#studio/state/export/mediaBindings.ts';
import { findMissingFiles } from '#studio/state/files/missingFiles.ts';
import { assertMediaReference } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { defineStudioApi } from '#studio/state/operations/studioApi.ts';
import { createDefaultStageEntity } from '#studio/state/stages/newStickers.ts';
import { deleteStageEntity, type StickerPatch } from '#studio/state/stages/stickers.ts';
import { givenFields } from '../givenFields.ts';
import { freeId, timeId, warningsOf, withCheckedMedia } from '../parameters.ts';
import {
  editOrCreateStage,
  editStage,
  invalidArgument,
  patchedEntity,
  replaceEntity,
  requireEntity,
  type Target,
  targetSchema,
} from './editStage.ts';
import { entityPatchSchema, newEntitySchema, type VisualPatch } from './entitySchemas.ts';
import { assertTargets, normalizeStageReceiver } from './receivers.ts';
import { describeEntity } from './stageData.ts';
import { resolveTargetStage } from './targets.ts';
import { fixedSizeCaptureWarning, patchStageEntityTransform } from './transforms.ts';

const entityId = z.string().describe('贴片 ID，见 stage_getStageData 的 entities[].id');

/**
 * Creates the stage if the work doesn't store it yet, whereas the operations that change an
 * existing sticker fail without one.
 */
export const addEntity = defineStudioApi({
  id: 'stage.addEntity',
  category: 'stage',
  access: 'mutation',
  writeClass: 'workspace',
  title: '添加舞台贴片实体',
  description:
    '在交互、结局或开始画面的舞台上添加贴片。不传 visual 的按钮跟随主题并以 name 为文字；传了 visual 的按钮只在创建时复制一次主题。给出 x、y、w 或 h 的按钮自由摆放，否则由主题排进选项区。视频贴片始终静音，可自由摆放、缩放、旋转、分层并绑定画布，不驱动剧情时钟。图片与视频可使用同类媒体的变量 URL。纯文字用 button，加 ignoreEvents=true，visual 传 text、backgroundType=none 与 borderWidth=0；counter 总有底板，颜色用 backgroundColor 改；qte 没有 visual.text 时显示 TAP。',
  parameters: targetSchema.extend({ entity: newEntitySchema }),
  execute: async ({ entity: wanted, ...target }, context) => {
    const checked = withCheckedMedia(wanted);
    const added = editOrCreateStage(
      target,
      context,
      `添加舞台贴片: ${wanted.name || wanted.type || 'button'}`,
      (stage, draft) => {
        // `impliedBy` returns its fields with the given values already merged in, so this spread
        // completes what the call set and doesn't overwrite it.
        const given = { ...checked, ...impliedBy(checked, stage) };
        assertTargets(given, draft, stage, target);
        // IDs must be unique on a stage, since the other operations look a sticker up by ID and
        // take the first match. Without an ID in the call, `buildEntity` picks a free one.
        if (stage.entities.some(({ id }) => id === given.id)) throw invalidArgument(`贴片 ID ${given.id} 已被占用`);
        const notes: string[] = [];
        const receivers = given.receivers?.map((receiver) =>
          normalizeStageReceiver(receiver, draft, stage, target, notes),
        );
        const entity = buildEntity({ ...given, receivers }, draft, stage, target);
        stage.entities = [...stage.entities, entity];
        // Reached only when the call asks for `layout` and also gives a position or size. With `x`
        // alone and no `layoutMode`, the button becomes `free` and there is nothing to warn about.
        const ignored =
          entity.layoutMode === 'layout' && isPlaced(given)
            ? ['layoutMode=layout 的按钮由主题排版，给出的位置与尺寸不起作用；要自己摆放请用 layoutMode=free']
            : [];
        const warnings = [...fixedSizeCaptureWarning(given.transform, entity), ...ignored, ...notes];
        // The answer is used after the change is done, so it carries a copy and not the record
        // that now belongs to the draft.
        return { entityId: entity.id, entity: copyRecord(entity), warnings };
      },
    );
    return withMissingFiles(added, context);
  },
  toModel: ({ entity, ...result }) => ({ ...result, entity: describeEntity(entity) }),
});

type NewEntity = z.output<typeof newEntitySchema>;
type Settings = Omit<NewEntity, 'draggable' | 'polygonConfig'>;

/** Completes settings that have no effect alone: an exit's id, for example, also needs the mode "output". */
function impliedBy(
  { triggerBinding, dataBinding, defaultVisibility, visibilityCondition, progress, video }: Settings,
  { localVariables }: UniversalStageData,
): Settings {
  // Chooses between a local and a global variable. A scope in the name decides; without one, the
  // stage's own variables are searched first. So `score` becomes `local_var` if the stage has a
  // local variable `score`, and `global_var` otherwise. A source type given in the call wins, and
  // a binding that names no variable is returned unchanged.
  const bound = <Binding extends { variableName?: string }>(binding: Binding | undefined) => {
    const { name, scope } = stageVariableScope(binding?.variableName ?? '');
    const isLocal = scope ? scope === 'local' : localVariables.some((variable) => variable.name === name);
    const sourceType: StageNumericInput['sourceType'] = isLocal ? 'local_var' : 'global_var';
    return name ? { sourceType, ...binding } : binding;
  };
  // An exit outranks a system action: with both given, the mode is `output`. A mode stated in the
  // call is spread later and beats either.
  const { outputId, systemAction } = triggerBinding ?? {};
  return {
    triggerBinding: triggerBinding && {
      mode: outputId ? 'output' : systemAction ? 'system' : 'none',
      ...triggerBinding,
    },
    dataBinding: dataBinding?.systemTextKey ? { sourceType: 'system_text', ...dataBinding } : bound(dataBinding),
    defaultVisibility: defaultVisibility ?? (visibilityCondition && 'variable_match'),
    progress: progress && { ...progress, input: bound(progress.input), fullValue: bound(progress.fullValue) },
    video: video && { sourceType: sourceOf(video.assetId, video.variableName), ...video },
  };
}

/** Gives the source type with which a sticker shows the given file or variable. */
const sourceOf = (file?: string, variable?: string) => (variable ? 'variable' : file ? 'asset' : undefined);

/** Adds a warning for files that the project lacks, as when a model has guessed a name. */
async function withMissingFiles<Result extends { entity: StageEntity; warnings: string[] }>(
  { warnings, ...result }: Result,
  { getSnapshot, projectRoot }: StudioExecutionContext,
) {
  // Read after the change, so that the check uses the work as it now stands.
  const { resources } = getSnapshot();
  const files: string[] = [];
  walkAssetIdFields(result.entity, (id) => {
    // Full addresses and files listed in the asset trees need no lookup. Only the remaining paths
    // are checked against the project's files.
    if (!isFullAddress(id) && !findAssetInAnyTree(resources, id)) files.push(id);
  });
  // A missing file doesn't undo anything: the sticker stays, and the answer tells the caller what
  // to correct.
  for (const file of await findMissingFiles(projectRoot, files))
    warnings.push(`工程里没有文件 ${file}；请用 assets_listMediaAssets 核对路径`);
  return { ...result, ...warningsOf(warnings) };
}

/**
 * Works out the look, size and placement before the record is built. A button without visual
 * settings inherits the theme and shows its name as text. With any visual setting, it gets a copy
 * of the theme's look beneath its own values and no longer inherits.
 */
function buildEntity(
  given: NewEntity,
  { main: { themes } }: PloqSnapshot,
  stage: UniversalStageData,
  target: Target,
): StageEntity {
  const { type = 'button' } = given;
  // An empty name counts as none. The number is the count of stickers plus one, so the third
  // sticker on a stage is numbered 3.
  const name = given.name || translate('canvas.new.sticker', '贴片 {n}', { n: stage.entities.length + 1 });
  const look = withoutAliases(given.visual);
  // The order matters, as `??=` fills only a type that is still missing: an end colour together
  // with a background colour gives `gradient`. A type from the call, or `image` set by
  // `withoutAliases`, is kept.
  if (look.gradientColorEnd) look.backgroundType ??= 'gradient';
  if (look.backgroundColor) look.backgroundType ??= 'color';
  const isButton = type === 'button';
  // An empty `visual` counts as none given, so the button still follows the theme.
  const followsTheme = isButton && Object.keys(look).length === 0;
  const size = followsTheme ? themeSizeFor(given.transform, themes) : { w: 0.2, h: 0.1 };
  const baseLook = isButton ? buttonVisualFromThemes(themes) : plateOf(type, look);
  // A button with only `x: 0.1` becomes `free`, and one without position or size becomes `layout`,
  // unless the call names a mode. Other types have no layout mode.
  const layoutMode = isButton ? (given.layoutMode ?? (isPlaced(given) ? 'free' : 'layout')) : undefined;
  // On the loading screen, buttons and videos are anchored to the device whatever their layout. On
  // other stages, only buttons placed by the theme are.
  const isOnDevice = target.targetType === 'loading' ? isButton || type === 'video' : layoutMode === 'layout';
  // The spread order sets the precedence: defaults first, then the call's fields, then what the
  // call can't override. `layoutMode` is withheld from the call's fields, so that a sticker that
  // isn't a button doesn't get one.
  const entity = StageEntitySchema.parse({
    anchorMode: isOnDevice ? 'device' : 'reference',
    zIndex: nextStageEntityZIndex(stage.entities),
    timelineTrackId: null,
    ...(type === 'video' && { video: {} }),
    ...givenFields({ ...given, layoutMode: undefined }),
    // The theme places such a button on the device. With another anchor, it would move when the work is opened again.
    ...(layoutMode === 'layout' && { anchorMode: 'device', anchorCanvasId: undefined }),
    ...(isButton && { styleInherit: followsTheme, layoutMode }),
    id: given.id || freeId(timeId(`ent_${type}`), stage.entities),
    name,
    transform: { ...size, ...givenFields(given.transform) },
    visual: normalizeVisual(followsTheme ? { text: name } : { ...baseLook, ...look }),
  });
  // Done last because it needs the finished sticker as well as the stage. `updateEntity` uses the
  // same function.
  return { ...entity, transform: patchStageEntityTransform(stage, entity, entity.transform) };
}

/** Whether a position or size is given. If so, the theme doesn't place the button by default. */
const isPlaced = ({ transform: { x, y, w, h } = {} }: NewEntity): boolean =>
  [x, y, w, h].some((value) => value !== undefined);

/** Gives the theme's button size. If the call sets a size, omits `fixedSize`, which would override it. */
function themeSizeFor(given: NewEntity['transform'], themes: PloqTheme[]) {
  // One dimension is enough to drop the fixed size. With only `w: 0.5` given, the button ends up
  // 0.5 wide and keeps the theme's height.
  const size = buttonSizeFromThemes(themes);
  return given?.w === undefined && given?.h === undefined ? size : { w: size.w, h: size.h };
}

/** Gives the background colour that a sticker placed by hand has, unless the call wants a colour or gradient. */
function plateOf(type: StageEntityType, { backgroundType }: Partial<StageVisualConfig>): Partial<StageVisualConfig> {
  // `buildEntity` sets the background type before calling this, so a call with only a background
  // colour arrives here as `color` and gets no default plate.
  if (backgroundType === 'color' || backgroundType === 'gradient') return {};
  return { backgroundColor: createDefaultStageEntity(type, 0).visual.backgroundColor };
}

/** Resolves aliases. If a picture is given without a background type, the type is set to show the picture. */
function withoutAliases({ color, mediaAssetPath, ...visual }: VisualPatch = {}): Partial<StageVisualConfig> {
  // `mediaAssetPath` is used, and checked, only when `backgroundAssetId` is absent. If both a file
  // and a variable are given, `sourceOf` prefers the variable. The remaining fields are spread
  // last, so a background type from the call beats the implied `image`.
  const { backgroundAssetId = mediaAssetPath && assertMediaReference(mediaAssetPath), backgroundVariableName } = visual;
  const backgroundSourceType = sourceOf(backgroundAssetId, backgroundVariableName);
  return {
    ...(color !== undefined && { fontColor: color }),
    ...(backgroundSourceType && { backgroundSourceType, backgroundType: 'image' }),
    ...givenFields({ ...visual, backgroundAssetId }),
  };
}

export const updateEntity = defineStudioApi({
  id: 'stage.updateEntity',
  category: 'stage',
  access: 'mutation',
  writeClass: 'workspace',
  title: '修改舞台贴片属性',
  description:
    '修改贴片的变换、层级、画布绑定、外观与完整的视频配置；未传的字段保持不变。视频保持静音且独立，不改变剧情背景与时钟。图片的变量来源写在 visual 的 backgroundSourceType 与 backgroundVariableName，不能绑定视频或文案来源。',
  parameters: targetSchema.extend({ entityId, patch: entityPatchSchema }),
  execute: async ({ entityId: id, patch, ...target }, context) => {
    const checked = withCheckedMedia(patch);
    const updated = editStage(target, context, `修改舞台贴片属性: ${id}`, (stage, draft) => {
      const given = { ...checked, ...impliedBy(checked, stage) };
      assertTargets(given, draft, stage, target);
      // Kept for the rest of the change: the patch is merged with its records, its transform is
      // the base for the new one, and `replaceEntity` finds the place in the list by this very
      // object.
      const before = requireEntity(stage, id);
      const notes: string[] = [];
      const receivers = given.receivers?.map((receiver) =>
        normalizeStageReceiver(receiver, draft, stage, target, notes),
      );
      // `patched.transform` has only the fields that change, since the patch replaces the whole transform.
      const patched = patchedEntity(draft, target, stage, id, toStickerPatch(before, { ...given, receivers }));
      // The old transform is put back into the sticker, so that the function gets the full
      // starting values and the changes separately. Passing `patched` as it is would lose the
      // fields that the call didn't mention.
      const transform = patchStageEntityTransform(
        stage,
        { ...patched, transform: before.transform },
        patched.transform,
      );
      // Checks the merged sticker as a whole. If it doesn't parse, the error comes before
      // `replaceEntity`, so the old sticker hasn't been swapped out.
      const entity = StageEntitySchema.parse({ ...patched, transform });
      replaceEntity(stage, before, entity);
      const warnings = [...fixedSizeCaptureWarning(given.transform, entity), ...notes];
      return { success: true, entityId: id, entity: copyRecord(entity), warnings };
    });
    return withMissingFiles(updated, context);
  },
  toModel: ({ entity, ...result }) => ({ ...result, entity: describeEntity(entity) }),
});

/** The width of a border that is given only a colour. */
const BORDER_WIDTH = 2;

/**
 * Gives what a new colour or gradient needs to show: a background type, or a border's width. Unchanged values count as
 * not given, since models send back what they have read.
 */
function showingColors(given: VisualPatch, { visual, styleInherit }: StageEntity): Partial<StageVisualConfig> {
  // If the sticker has background type `none` and a model sends back the stored colour while
  // moving it, the colour isn't new and the background stays hidden.
  const isNew = (field: 'backgroundColor' | 'borderColor' | 'gradientColorEnd') =>
    given[field] && given[field] !== visual[field];
  // A button that follows the theme takes over the theme's background and border first.
  const isBare = visual.backgroundType === 'none' && !styleInherit;
  // When both a new background colour and a new end colour are given, the later spread wins and
  // the type is `gradient`. The border width is filled in only where there is none, so an existing
  // width of 5 stays 5.
  return {
    ...(isBare && isNew('backgroundColor') && { backgroundType: 'color' }),
    ...(isNew('gradientColorEnd') && { backgroundType: 'gradient' }),
    ...(isNew('borderColor') && !visual.borderWidth && !styleInherit && { borderWidth: BORDER_WIDTH }),
  };
}

/** Merges a model's patch into some nested records, since the stage editor would replace them whole. */
function toStickerPatch(entity: StageEntity, given: z.output<typeof entityPatchSchema>): StickerPatch {
  const { name, transform, visual, video, progress, dataBinding, draggable, polygonConfig } = given;
  // `none` turns the release rebound off and another mode turns it on. A `reboundOnRelease` given
  // in the call is spread later and wins.
  const rebound = draggable?.reboundMode && { reboundOnRelease: draggable.reboundMode !== 'none' };
  const glow = polygonConfig?.glowEffect;
  // The new glow values are laid over the stored ones before parsing, so changing one of them
  // keeps the others.
  const glowEffect = glow && FlowGlowConfigSchema.parse({ ...entity.polygonConfig?.glowEffect, ...givenFields(glow) });
  // Records the call doesn't mention stay undefined and are left out, and an empty name keeps the
  // old one. For a video, `asset` is only the fallback: giving just `variableName` makes
  // `impliedBy` set `variable`, which overrides the stored source type. Explicit visual settings
  // come after those from `showingColors` and so win over them.
  return givenFields({
    ...given,
    name: name || undefined,
    transform: givenFields(transform),
    visual: visual && { ...showingColors(visual, entity), ...withoutAliases(visual) },
    video: video && { sourceType: 'asset', ...entity.video, ...givenFields(video) },
    progress: progress && { ...entity.progress, ...givenFields(progress) },
    dataBinding: dataBinding && { ...entity.dataBinding, ...givenFields(dataBinding) },
    draggable: draggable && { ...entity.draggable, ...rebound, ...givenFields(draggable) },
    polygonConfig: polygonConfig && { ...entity.polygonConfig, ...givenFields({ ...polygonConfig, glowEffect }) },
  }) as StickerPatch;
}

export const removeEntity = defineStudioApi({
  id: 'stage.removeEntity',
  category: 'stage',
  access: 'mutation',
  writeClass: 'workspace',
  title: '删除舞台贴片',
  description: '从节点的舞台上删除指定贴片；删除画布时，依附于它的贴片改为依附背景画面。',
  parameters: targetSchema.extend({ entityId }),
  // Removing a sticker that isn't there, or one from a stage that doesn't exist, succeeds with a
  // warning. It returns before `editStage`, so no undo step is made and the call can be repeated.
  execute: async ({ entityId: id, ...target }, context) => {
    const stage = resolveTargetStage(context.getSnapshot(), target);
    if (!stage?.entities.some((entity) => entity.id === id)) {
      return { success: true, removedEntityId: id, ...warningsOf([`未找到贴片实体 ${id}，未做任何修改`]) };
    }
    return editStage(target, context, `删除舞台贴片: ${id}`, (draft) => {
      // Only the list is taken over, but that covers more than the removed sticker: those attached
      // to a deleted canvas come back with their new anchor.
      draft.entities = deleteStageEntity(draft, id).entities;
      return { success: true, removedEntityId: id };
    });
  },
});

export const setPolygonConfig = defineStudioApi({
  id: 'stage.setPolygonConfig',
  category: 'stage',
  access: 'mutation',
  writeClass: 'workspace',
  title: '配置多边形手势约束贴片',
  description: '设置贴片的多边形顶点与闭合区域的填充、描边；流光效果保持不变，未传的颜色也保持不变。',
  parameters: targetSchema.extend({
    entityId,
    points: z
      .array(z.object({ x: z.number(), y: z.number() }))
      .min(3)
      .describe('贴片框内的归一化顶点坐标（0 至 1）'),
    fillColor: z.string().optional().describe('填充色'),
    strokeColor: z.string().optional().describe('描边色'),
    strokeWidth: z.number().optional().describe('描边宽度'),
    geofenceMode: z
      .enum(['none', 'contain', 'exclude'])
      .default('none')
      .describe('手势围栏模式；播放器目前只支持 none'),
  }),
  execute: async ({ entityId: id, points, fillColor, strokeColor, strokeWidth, geofenceMode, ...target }, context) =>
    editStage(target, context, `配置多边形异形手势贴片: ${id}`, (stage, draft) => {
      const before = requireEntity(stage, id);
      // The points are replaced as a whole and named by position, `pt_1`, `pt_2` and so on, so a
      // point's ID doesn't follow it when the order changes. The stored glow is carried over, as
      // it would otherwise be lost with the old polygon.
      const polygonConfig = StagePolygonConfigSchema.parse({
        points: points.map((point, index) => ({
          id: `pt_${index + 1}`,
          name: translate('stage.kinds.point', '点 {n}', { n: index + 1 }),
          ...point,
        })),
        glowEffect: before.polygonConfig?.glowEffect,
      });
      // A stroke colour alone keeps the present border width, or takes 2 if that is 0.
      // `strokeWidth` is spread last, so 5 gives 5, and an explicit 0 removes the border even when
      // a colour is given.
      const visual: StickerPatch['visual'] = {
        ...(fillColor && { backgroundType: 'color', backgroundColor: fillColor }),
        ...(strokeColor && { borderColor: strokeColor, borderWidth: before.visual.borderWidth || BORDER_WIDTH }),
        ...(strokeWidth !== undefined && { borderWidth: strokeWidth }),
      };
      replaceEntity(stage, before, patchedEntity(draft, target, stage, id, { polygonConfig, visual }));
      // The mode isn't stored in either case. Another value than `none` doesn't stop the call: the
      // polygon is saved, and the warning says that the mode wasn't.
      const warnings = geofenceMode === 'none' ? [] : [`geofenceMode=${geofenceMode} 未保存：播放器不支持手势围栏`];
      return { success: true, entityId: id, ...warningsOf(warnings) };
    }),
});
