/*
 * Lets the author choose how videos are converted, by a named preset or by separate values. The
 * selection belongs to the caller and comes back whole through onChange, and only the open or
 * closed state of the details is kept here. The details show the recipe of the chosen preset, and
 * an edit to any field turns the selection into a custom one based on what was shown. Whether
 * quality or bitrate rules is not stored separately but read from the bitrate text.
 */
import clsx from 'clsx';
import { ChevronDown, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import {
  BUILD_LEVELS,
  BUILD_RESOLUTIONS,
  BUILD_TRANSCODE_PRESETS,
  type BuildTranscodeSelection,
  CQ_MAX,
  CQ_MIN,
  type CustomRecipe,
  DEFAULT_CUSTOM_RECIPE,
  readBitrate,
  recipeOfPreset,
  recipeProblem,
} from '#studio/state/export/recipes.ts';

/**
 * Only the value original has a translated label, and the others are shown in capitals.
 */
const resolutionChips = (t: TranslateFn) =>
  BUILD_RESOLUTIONS.map((value) => ({
    value,
    label: value === 'original' ? t('packaging.transcode.resolution_original', '原始') : value.toUpperCase(),
  }));
/**
 * The values answer the question whether a target bitrate is set, and so match hasBitrate in
 * Recipe.
 */
const modeChips = (t: TranslateFn) => [
  { value: false, label: t('packaging.transcode.mode_quality', '质量优先（CQ）') },
  { value: true, label: t('packaging.transcode.mode_bitrate', '目标码率') },
];
/**
 * The value is the text stored in the recipe and the label its size in megabits: 1500 gives 1500k
 * and 1.5 Mbps.
 */
const BITRATE_CHIPS = [1500, 2500, 3500, 5000, 8000].map((rate) => ({
  value: `${rate}k`,
  label: `${rate / 1000} Mbps`,
}));
const CQ_CHIPS = [18, 19, 23, 28].map((value) => ({ value, label: String(value) }));
/**
 * 0 stands for no limit, so the falsy value gets the label for the original frame rate.
 */
const fpsChips = (t: TranslateFn) =>
  [30, 60, 0].map((value) => ({
    value,
    label: value ? `${value} FPS` : t('packaging.transcode.fps_original', '原始帧率'),
  }));

interface BuildTranscodePickerProps {
  /**
   * Carries the preset and the custom recipe side by side, so the author's own values survive a
   * switch to a preset and back.
   */
  value: BuildTranscodeSelection;
  onChange: (selection: BuildTranscodeSelection) => void;
}

/** Chooses the conversion settings: a preset, or values of the author's own. */
export function BuildTranscodePicker({ value, onChange }: BuildTranscodePickerProps) {
  const { t } = useLanguage();
  // Read only at the first rendering. A custom selection starts with its values visible, and later
  // the button and the choice of custom decide.
  const [isOpen, setOpen] = useState(value.preset === 'custom');
  // Also the base of every edit. Changing the frame rate of a preset copies its other values into
  // the custom recipe and replaces what was stored there.
  const shown = value.preset === 'custom' ? value.custom : recipeOfPreset(value.preset);
  const Caret = isOpen ? ChevronDown : ChevronRight;
  return (
    <div className="transcode-picker">
      <div className="transcode-picker-choice" data-hint-anchor="build-transcode-presets">
        <RowSelect
          ariaLabel={t('packaging.transcode.title', '转码档位')}
          value={value.preset}
          options={BUILD_TRANSCODE_PRESETS.map(({ id, label }) => ({
            value: id,
            label: t(`packaging.transcode.${id}`, label),
          }))}
          onChange={(preset) => {
            // Opens the details at once, since custom has no values of its own to offer without
            // them. Choosing another preset leaves them as they are.
            if (preset === 'custom') setOpen(true);
            onChange({ ...value, preset });
          }}
        />
        <StudioButton variant="ghost" size="compact" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t('packaging.transcode.advanced', '高级')}
          <Caret />
        </StudioButton>
      </div>
      {isOpen && (
        <Recipe
          recipe={shown}
          problem={recipeProblem(value)}
          edit={(fields) => onChange({ preset: 'custom', custom: { ...shown, ...fields } })}
        />
      )}
    </div>
  );
}

interface RecipeProps {
  recipe: CustomRecipe;
  /**
   * Computed from the whole selection but shown only on the bitrate row, so it stays out of sight
   * in quality mode.
   */
  problem: string | undefined;
  /**
   * Takes just the changed fields, and the picker fills in the rest from the recipe shown.
   */
  edit: (fields: Partial<CustomRecipe>) => void;
}

/**
 * Shows either the bitrate row or the quality row, never both. Text typed as a bitrate is
 * normalised by readBitrate, and what that cannot read is kept as typed, so the author's entry
 * does not vanish. A typed quality is rounded to a whole number.
 */
function Recipe({ recipe, problem, edit }: RecipeProps) {
  const { t } = useLanguage();
  // Blank text means quality mode. Switching to bitrate therefore has to put in a value, the
  // default one, and switching back clears it, so a bitrate of the author's own is not remembered.
  const hasBitrate = recipe.bitrate.trim() !== '';
  const bitrateLabel = t('packaging.transcode.bitrate', '视频目标码率');
  const levels = BUILD_LEVELS.map((value) => ({
    value,
    label: value === 'auto' ? t('packaging.transcode.level_auto', '自动') : value,
  }));
  return (
    <>
      <PropertyRow label={t('packaging.transcode.resolution', '目标分辨率')}>
        <SegmentedControl
          options={resolutionChips(t)}
          value={recipe.resolution}
          onChange={(resolution) => edit({ resolution })}
        />
      </PropertyRow>
      <PropertyRow label={t('packaging.transcode.rate_mode', '码率模式')}>
        <SegmentedControl
          options={modeChips(t)}
          value={hasBitrate}
          onChange={(wanted) => edit({ bitrate: wanted ? recipe.bitrate.trim() || DEFAULT_CUSTOM_RECIPE.bitrate : '' })}
        />
      </PropertyRow>
      {hasBitrate ? (
        <PropertyRow key="bitrate" label={bitrateLabel} error={problem}>
          <SegmentedControl options={BITRATE_CHIPS} value={recipe.bitrate} onChange={(bitrate) => edit({ bitrate })} />
          <span className="unity-unit">{t('common.custom', '自定义')}</span>
          {/* An empty bitrate removes this field, so its text is taken over only when the author leaves it. */}
          <DebouncedTextField
            ariaLabel={bitrateLabel}
            className={clsx(problem && 'border-err')}
            placeholder="3500k / 4M"
            debounceMs={Infinity}
            value={recipe.bitrate}
            onCommit={(typed) => edit({ bitrate: readBitrate(typed) ?? typed })}
          />
          <span className="unity-unit">kbps</span>
        </PropertyRow>
      ) : (
        <PropertyRow key="quality" label={t('packaging.transcode.cq', '质量因子 CQ（越小越清晰，14~32）')}>
          <SegmentedControl options={CQ_CHIPS} value={recipe.cq} onChange={(cq) => edit({ cq })} />
          <span className="unity-unit">{t('common.custom', '自定义')}</span>
          <DebouncedNumberField
            ariaLabel={t('packaging.transcode.cq_label', '质量因子 CQ')}
            min={CQ_MIN}
            max={CQ_MAX}
            value={recipe.cq}
            onCommit={(cq) => edit({ cq: Math.round(cq) })}
          />
          <span className="unity-unit">CQ</span>
        </PropertyRow>
      )}
      <PropertyRow label={t('packaging.transcode.max_fps', '帧率上限')}>
        <SegmentedControl options={fpsChips(t)} value={recipe.maxFps} onChange={(maxFps) => edit({ maxFps })} />
      </PropertyRow>
      <PropertyRow label={t('packaging.transcode.level', '等级（H.264 Level）')}>
        <SegmentedControl options={levels} value={recipe.level} onChange={(level) => edit({ level })} />
      </PropertyRow>
    </>
  );
}

/**
 * The text quotes the names of the two rate modes and of the custom preset, so it has to change
 * along with those labels.
 */
export function BuildTranscodeHelp() {
  const { t } = useLanguage();
  return (
    <InspectorHelpPopover
      label={t('packaging.transcode.helpLabel', '转码档位帮助')}
      text={t(
        'packaging.transcode.hintBody',
        '优先保留画面细节，选择「质量优先」；更注重包体大小与网络加载，选择「目标码率」。\n分辨率和码率越高，通常画面越清晰，文件也越大。需要精细调整时，可选择「自定义」。\nAndroid 与网页发布均可使用这些档位。同一作品使用相同设置再次打包时，可复用已处理的素材，缩短等待时间。',
      )}
    />
  );
}
