/** Changes a branch through the parameters of older versions. The result is stored on the node's stage. */
import { z } from 'zod';
import {
  AdvancedButtonEntitySchema,
  AdvancedImageEntitySchema,
  createAdvancedButtonEntity,
  normalizeLegacyAdvancedInteraction,
  normalizeVisual,
  type PloqInteraction,
  type PloqOption,
  resolveInteractionLayout,
  type StageEntity,
  StageEntitySchema,
  type StageOutput,
  type StageVisualConfig,
  StageVisualConfigSchema,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import { copyRecord } from '#studio/state/edits/records.ts';
import { defineStudioApi, StudioApiError } from '#studio/state/operations/studioApi.ts';
import { activeInteractionTheme } from '#studio/state/themes/edits.ts';
import { givenFields } from '../givenFields.ts';
import { freeId, patchOf, withCheckedMedia } from '../parameters.ts';
import { describedElsewhere } from '../toolDescriptors.ts';
import { commitNodeFields, interactionAddress, requireInteraction } from './nodes.ts';

/**
 * The type is left out because the parameter name, buttonEntity or imageEntity, already settles
 * which kind is meant.
 */
const buttonPatchSchema = patchOf(AdvancedButtonEntitySchema.omit({ type: true }));
const imagePatchSchema = patchOf(AdvancedImageEntitySchema.omit({ type: true }));
/**
 * Joining both shapes lets patchMigratedEntity and withLegacyStyle handle either kind; fields of
 * the other kind are simply undefined.
 */
type LegacyPatch = z.output<typeof buttonPatchSchema> & z.output<typeof imagePatchSchema>;

const referenceSchema = z.object({
  bgType: z.enum(['image', 'video']).optional().describe('定位参照是独立图片还是视频'),
  bgImageAssetId: z.string().optional().describe('bgType=image 且非空时按独立参照图定位；只作参照，不创建图片贴片'),
  bgVideoAssetId: z.string().optional().describe('非空时按视频定位（显式的独立图片优先）；不创建视频贴片'),
  bgNaturalRatio: z.number().optional().describe('参照的原生宽高比，未测量为 0；旧按钮的字号仍以 1080 高为基准'),
});

/**
 * Stickers with another trigger mode don't count, whatever outputId they carry. The result holds
 * the stage's own objects, not copies, so configureAdvancedOption changes the stage by assigning
 * to them.
 */
export const entitiesBoundTo = (stage: UniversalStageData, outputId: string): StageEntity[] =>
  stage.entities.filter(
    ({ triggerBinding }) => triggerBinding.mode === 'output' && triggerBinding.outputId === outputId,
  );

export const configureAdvancedOption = defineStudioApi({
  id: 'interaction.configureAdvancedOption',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '配置高级分支（兼容入口）',
  description:
    '旧接口的别名：把选项迁移为正式的 stage.entities / outputs（已迁移的输出可沿用原选项 ID 编辑），不保留旧的高级分支数据。参照背景参数只决定所绑定贴片的定位基准，不创建图片或视频贴片；不传则保持现有定位。新的请求请先用 interaction_getInteractionDetails 查看输出与贴片，再用 stage_addEntity、stage_updateEntity 与 stage_addOutput。',
  parameters: interactionAddress.extend({
    optionId: z.string().describe('旧选项 ID，或已迁移的舞台输出 ID'),
    canvasMode: z.enum(['free', 'letterbox']).optional().describe('画布的黑边保护模式'),
    ...referenceSchema.shape,
    buttonEntity: describedElsewhere(
      buttonPatchSchema,
      '按钮的位置与样式（themes_getTheme 的 layout 中以 option 开头的字段），只改传入的字段；没有按钮时按主题新建',
      ['entityId', 'x', 'y', 'w', 'h', 'rotation', 'lockAspectRatio'],
    ).optional(),
    imageEntity: imagePatchSchema.optional().describe('图片的位置与素材，只改传入的字段；没有图片时新建'),
  }),
  // The work happens on a copy of the stage: migrate the option, move the anchors, patch the
  // button and the image, then store stage and options in a single commit. An error on the way
  // therefore leaves the node as it was. The option is undefined if the ID belongs to an output
  // that was migrated earlier.
  execute: async (parameters, context) => {
    const { optionId, canvasMode, buttonEntity, imageEntity } = withCheckedMedia(parameters);
    const work = context.getSnapshot();
    const node = requireInteraction(work, parameters);
    const option = node.options.find(({ id }) => id === optionId);
    const { stage, output } = migrateOption(node, optionId, option);

    // Parsing again strips the parameters that aren't part of the reference, so a call with only
    // buttonEntity gives an empty object here and skips the anchoring below.
    const givenReference = givenFields(referenceSchema.parse(parameters));
    // This is needed even without reference parameters, because a sticker created further down
    // takes its anchor from it. The stage's own ratio is the starting value.
    const reference = referenceEntity(node, option, { bgNaturalRatio: stage.bgNaturalRatio }, givenReference);
    if (Object.keys(givenReference).length > 0) {
      const { anchorMode, referenceRatio = 0 } = reference;
      stage.bgNaturalRatio = referenceRatio;
      // Stickers in layout mode keep their anchor. The loop runs before the patches, so it reaches
      // the stickers that already exist, while new ones get the same anchor when they are created.
      const isFree = ({ layoutMode }: StageEntity) => layoutMode !== 'layout';
      for (const entity of entitiesBoundTo(stage, optionId).filter(isFree))
        Object.assign(entity, { anchorMode, referenceRatio });
    }
    if (buttonEntity) {
      const hasButton = entitiesBoundTo(stage, optionId).some(({ type }) => type === 'button');
      const themeLayout = activeInteractionTheme(work.main.themes).layout;
      const layout = option?.type === 'standard' ? resolveInteractionLayout(themeLayout, option) : themeLayout;
      // Theme defaults are used only for a branch without a button. With an existing button they
      // would overwrite its style, since patchMigratedEntity can't tell a default from a value the
      // caller gave. Given fields are spread last and win over the defaults.
      const fresh = hasButton ? {} : createAdvancedButtonEntity(`${optionId}_button`, layout);
      patchMigratedEntity(stage, output, 'button', { ...fresh, ...givenFields(buttonEntity) }, reference);
    }
    if (imageEntity) patchMigratedEntity(stage, output, 'image', imageEntity, reference);
    if (canvasMode) stage.canvasMode = canvasMode;

    // The migrated option leaves the list because its output on the stage now stands for it;
    // keeping both would describe the branch twice. The comparison is by identity, so if no option
    // was found, the list keeps its entries.
    const options = node.options.filter((other) => other !== option);
    commitNodeFields(context, node, { stage, options }, { description: `配置高级分支选项: ${optionId}` });
    return { success: true, optionId, outputId: optionId };
  },
});

/** Copies the node's stage, with the option as one of its exits. */
function migrateOption(node: PloqInteraction, optionId: string, option: PloqOption | undefined) {
  // The node is normalized with this option alone, so the other options aren't migrated along with
  // it. For an output that was migrated earlier the list is empty, and the output must already be
  // on the stage.
  const migrated = normalizeLegacyAdvancedInteraction({ ...node, options: option ? [option] : [] });
  const stage = copyRecord(migrated.stage) ?? UniversalStageDataSchema.parse({});
  let output = stage.outputs.find(({ id }) => id === optionId);
  if (!output && option) {
    const { text: name, requiredConditions, variableEffects } = option;
    // If normalizing made no output under this ID, one is built from the option. It keeps the ID,
    // so callers can go on using the old option ID, and it takes over the conditions and effects.
    output = { id: optionId, name, requiredConditions, variableEffects };
    stage.outputs.push(output);
  }
  if (!output) throw new StudioApiError('OPTION_NOT_FOUND', `未找到选项或舞台出口 ${optionId}`);
  return { stage, output };
}

/** Converts a picture of the old format as a sample: the branch's stickers get its anchor. */
function referenceEntity(
  node: PloqInteraction,
  option: PloqOption | undefined,
  base: object,
  given: object,
): StageEntity {
  // Later spreads win: the stage's ratio, then the option's old advanced data, then the call's
  // parameters. With a stage ratio of 1.5 and a given bgNaturalRatio of 2, the sample is converted
  // with 2. A standard or missing option adds nothing.
  const canvas = { ...base, ...(option?.type === 'advanced' && option.advanced), ...given };
  const advanced = { ...canvas, entities: [{ type: 'image', entityId: 'reference' }] };
  const { stage } = normalizeLegacyAdvancedInteraction<{
    videoAssetId: string;
    options: unknown;
    stage?: UniversalStageData;
  }>({
    videoAssetId: node.videoAssetId,
    options: [{ type: 'advanced', id: 'reference', advanced }],
  });
  // The assertions rely on the sample above: it has one option with one image, so its converted
  // stage must hold that sticker.
  return stage!.entities[0]!;
}

/** Changes or adds a sticker of the branch. Only given fields change, so old defaults don't overwrite later edits. */
function patchMigratedEntity(
  stage: UniversalStageData,
  output: StageOutput,
  type: 'button' | 'image',
  patch: LegacyPatch,
  reference: StageEntity,
): void {
  const candidates = entitiesBoundTo(stage, output.id).filter((entity) => entity.type === type);
  // An entityId that matches no sticker of this branch and type falls back to the first one. A
  // second sticker of the type is thus not added; a new one appears only if there are no
  // candidates.
  let entity = candidates.find(({ id }) => id === patch.entityId) ?? candidates[0];
  if (!entity) {
    // An empty entityId also falls through to the derived one, such as yes_image for the output
    // yes. The stage's entities go to freeId because IDs must not clash with stickers of other
    // branches.
    entity = StageEntitySchema.parse({
      id: freeId(patch.entityId || `${output.id}_${type}`, stage.entities),
      type,
      name: output.name,
      anchorMode: reference.anchorMode,
      referenceRatio: reference.referenceRatio,
      ...(type === 'image'
        ? { transform: { w: 0.2, h: 0.2 }, visual: reference.visual }
        : { visual: { text: output.name } }),
      triggerBinding: { mode: 'output', outputId: output.id },
    });
    stage.entities.push(entity);
  }
  const { x, y, w, h, rotation, lockAspectRatio } = patch;
  // The fields left out of the patch are undefined here. Without givenFields, Object.assign would
  // write that over the stored position.
  Object.assign(entity.transform, givenFields({ x, y, w, h, rotation, lockAspectRatio }));
  entity.visual = StageVisualConfigSchema.parse(normalizeVisual(withLegacyStyle(entity.visual, patch)));
}

/**
 * Maps the old option names to the names in a stage sticker's visual. The satisfies clause makes
 * the type check fail if a name on either side doesn't exist.
 */
const VISUAL_FIELDS = {
  optionFontSize: 'fontSize',
  optionTextColor: 'fontColor',
  optionTextAlign: 'textAlign',
  optionPadding: 'padding',
  optionLineClamp: 'lineClamp',
  optionRadius: 'borderRadius',
  optionBackgroundColor: 'backgroundColor',
  optionBackgroundImage: 'backgroundAssetId',
  optionBgFit: 'backgroundFit',
  optionBorderImage: 'borderAssetId',
  optionBorderSlice: 'borderSlice',
  optionBorderWidth: 'borderWidth',
  optionBorderColor: 'borderColor',
  optionShadowColor: 'shadowColor',
  optionShadowBlur: 'shadowBlur',
  optionShadowOffsetX: 'shadowX',
  optionShadowOffsetY: 'shadowY',
  optionHoverBorderColor: 'hoverBorderColor',
  optionHoverShadowColor: 'hoverShadowColor',
  optionHoverShadowBlur: 'hoverShadowBlur',
  optionClickSound: 'clickSoundAssetId',
} as const satisfies Partial<Record<keyof LegacyPatch, keyof StageVisualConfig>>;

function withLegacyStyle(before: StageVisualConfig, patch: LegacyPatch): StageVisualConfig {
  const renamed = Object.entries(VISUAL_FIELDS).map(([legacy, field]) => [field, patch[legacy as keyof LegacyPatch]]);
  const visual: StageVisualConfig = {
    ...before,
    ...givenFields(Object.fromEntries(renamed) as Partial<StageVisualConfig>),
  };
  const { optionBgFit: fit, optionShowBackground: showsBackground, assetId } = patch;
  // optionBgFit has two uses: the table already copied it to backgroundFit, and these three values
  // also set imageFit.
  if (fit === 'cover' || fit === 'contain' || fit === 'fill') visual.imageFit = fit;
  if (showsBackground === false) visual.backgroundType = 'none';
  else if (showsBackground || patch.optionBackgroundImage !== undefined) {
    // The merged visual decides, not the patch alone. A call with just optionShowBackground true
    // brings back an image stored earlier, and gives a colour if there is none.
    visual.backgroundType = visual.backgroundAssetId ? 'image' : 'color';
  }
  // These overrides come last on purpose. With optionBorderWidth 4 and optionShowBorder false in
  // one call, the width ends as 0. Passing true for the border or shadow changes nothing here. An
  // assetId wins over the background choice above, even over optionShowBackground false.
  return {
    ...visual,
    ...(patch.optionShowBorder === false && { borderWidth: 0, borderAssetId: '' }),
    ...(patch.optionShowShadow === false && { shadowColor: '', shadowBlur: 0, shadowX: 0, shadowY: 0 }),
    ...(assetId !== undefined && { backgroundType: 'image', backgroundAssetId: assetId }),
  };
}
