/*
 * Renders the inspector section for an animated sticker: its file, its fit, its playback settings
 * and its container look. The sticker's type selects one of two sets of texts and the kind of
 * asset to pick, and everything else is shared. Values are read from the entity passed in and
 * edits leave through its update function, so the section holds no state of its own. Where an
 * entity has no playback settings yet, schema defaults stand in for both display and editing.
 */
import { StageAnimatedPropsSchema, type StageEntity } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { editField, type StickerSectionProps } from '../../card/edits.ts';
import { AssetRow, ColorRow, Section, SelectRow } from '../../card/rows.tsx';
import { useCardSurroundings } from '../../card/surroundings.ts';
import { fits, lookOf, StageCommonContainerVisual } from '../look/containerRows.tsx';
import { animationAssetOf } from './frameMetadata.ts';
import { StageAnimationPlayModeConfig } from './PlayModeConfig.tsx';

const TEXTS = {
  lottie: (t: TranslateFn) => ({
    title: t('stage.inspector.group_lottie_animated', '动效与时间轴调度'),
    label: t('stage.inspector.anim_asset', '动效资产'),
    searchPlaceholder: t('stage.inspector.search_lottie', '搜索 .lottie / .json 动效资产...'),
    emptyLabel: t('stage.inspector.no_lottie_asset', '— 未关联动效资产 —'),
    placeholder: t('stage.kinds.animation_path', '动效文件路径或 URL (.lottie / .json)'),
  }),
  pag: (t: TranslateFn) => ({
    title: t('stage.inspector.group_pag_animated', 'PAG 影视级动效与时间轴调度'),
    label: t('stage.inspector.pag_asset', '动效资产'),
    searchPlaceholder: t('stage.inspector.search_pag', '搜索 .pag 动效资产...'),
    emptyLabel: t('stage.inspector.no_pag_asset', '— 未关联动效资产 —'),
    placeholder: t('stage.kinds.pag_path', 'PAG 动效文件路径或 URL (.pag)'),
  }),
};

/**
 * Any type other than pag counts as lottie, so the result is always a key of TEXTS.
 */
const formatOf = ({ type }: StageEntity) => (type === 'pag' ? 'pag' : 'lottie');
/**
 * Calling this stores nothing. The defaults are saved only when an edit spreads them into the
 * entity.
 */
const animatedOf = (entity: StageEntity) =>
  entity.animated ?? StageAnimatedPropsSchema.parse({ format: formatOf(entity) });

/** The settings of Lottie and PAG stickers, which differ only in their texts and files. */
export function StageAnimationInspector({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const { resources } = useCardSurroundings();
  // The title and the path placeholder are split off so that the remaining texts can be spread
  // onto AssetRow as props.
  const { title, placeholder, ...pickerTexts } = TEXTS[formatOf(entity)](t);
  const look = lookOf(entity.visual, update);
  const asset = animationAssetOf(entity);
  // Writes the id to both places that animationAssetOf reads. It falls back to the background
  // asset when assetId is empty, so clearing assetId alone would bring the old file back. Building
  // on latest instead of entity keeps settings that changed after this render.
  const setAsset = (assetId: string) =>
    update((latest) => ({ animated: { ...animatedOf(latest), assetId }, visual: { backgroundAssetId: assetId } }));
  return (
    <Section title={title}>
      {resources ? (
        <AssetRow {...pickerTexts} kind={formatOf(entity)} value={asset} onChange={setAsset} />
      ) : (
        <PropertyRow label={pickerTexts.label}>
          <DebouncedTextField placeholder={placeholder} value={asset} onCommit={setAsset} />
        </PropertyRow>
      )}
      <SelectRow
        label={t('stage.inspector.anim_fit', '填充模式')}
        value={entity.visual.imageFit}
        options={fits(t)}
        onChange={(imageFit) => look.restyle({ imageFit })}
      />
      <StageAnimationPlayModeConfig
        entity={entity}
        layoutMode="unity_rows"
        values={animatedOf(entity)}
        onChange={editField(update, 'animated', animatedOf)}
      />
      <ColorRow
        label={t('stage.inspector.container_bg', '容器底板')}
        clearCaption={t('stage.kinds.transparent', '完全透明')}
        value={entity.visual.backgroundColor}
        onChange={(backgroundColor) => look.restyle({ backgroundColor })}
      />
      <StageCommonContainerVisual {...look} />
    </Section>
  );
}
