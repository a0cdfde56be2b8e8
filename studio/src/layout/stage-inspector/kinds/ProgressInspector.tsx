/*
 * Edits a progress bar: what it measures, how it fills, and the plate behind it. The fill settings
 * live in the sticker's `progress` record, and the plate's in `visual`. Edits are nested: a change
 * to a number's source is merged into that input, then into `progress`, and then handed to
 * `update`, each step reading the latest record. `NumericBinding` draws the same control for the
 * current and the full value, and takes its variables from the card's surroundings.
 */
import { type StageEntity, type StageNumericInput, type StageProgressConfig, StageProgressConfigSchema } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { type Edit, editField, type StickerSectionProps } from '../card/edits.ts';
import { AssetRow, ColorRow, optionsOf, Section, Select, SelectRow } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import { bindingCandidateKey, candidateOptions } from '../card/variableCandidates.ts';
import { lookOf, StageCommonContainerVisual } from './look/containerRows.tsx';

/**
 * The values are the stored `reverse` flag itself, so the select needs no conversion.
 */
const modes = (t: TranslateFn) => [
  { value: false, label: t('stage.kinds.fills_up', '正向增长') },
  { value: true, label: t('stage.kinds.runs_down', '反向剩余') },
];
const directions = (t: TranslateFn) =>
  optionsOf({
    left_to_right: t('stage.kinds.left_right', '从左到右'),
    right_to_left: t('stage.kinds.right_left', '从右到左'),
    bottom_to_top: t('stage.kinds.bottom_top', '从下到上'),
    top_to_bottom: t('stage.kinds.top_bottom', '从上到下'),
  });

/**
 * A sticker without a progress record gets the schema's defaults. Display and edits share this
 * function, so the first edit starts from the values on screen and stores a complete record.
 */
const progressOf = ({ progress }: StageEntity) => progress ?? StageProgressConfigSchema.parse({});

/**
 * An empty `fillColor` means that the text colour is used: the picker then shows `fontColor`, and
 * the button to inherit is disabled. The button stores an empty string, which `applyChange` keeps,
 * whereas undefined would remove the field. Picking a plate colour also sets `backgroundType` to
 * "color" in the same edit.
 */
export function StageProgressInspector({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const progress = progressOf(entity);
  // Wraps a partial change: `edit({ reverse: true })` reaches `update` as a function that returns
  // the whole latest `progress` with `reverse` replaced.
  const edit = editField(update, 'progress', progressOf);
  // Builds on `edit`, one level deeper. Setting the full value to 5 merges `value: 5` into
  // `fullValue`, and that into `progress`, so the input's other fields and the other input
  // survive.
  const editInput = (name: 'input' | 'fullValue') =>
    editField(edit, name, (latest: StageProgressConfig) => latest[name]);
  const look = lookOf(entity.visual, update);
  return (
    <>
      <Section title={t('stage.kinds.progress_fill', '进度与填充')}>
        <NumericBinding label={t('stage.kinds.value', '当前值')} input={progress.input} edit={editInput('input')} />
        <NumericBinding
          label={t('stage.kinds.full', '满值')}
          input={progress.fullValue}
          edit={editInput('fullValue')}
        />
        <SelectRow
          label={t('stage.kinds.mode', '进度模式')}
          value={progress.reverse}
          options={modes(t)}
          onChange={(reverse) => edit({ reverse })}
        />
        <SelectRow
          label={t('stage.kinds.direction', '填充方向')}
          value={progress.direction}
          options={directions(t)}
          onChange={(direction) => edit({ direction })}
        />
        <PropertyRow label={t('stage.kinds.fill_color', '填充颜色')}>
          <ColorPickerInput
            value={progress.fillColor || entity.visual.fontColor}
            onChange={(fillColor) => edit({ fillColor })}
          />
          <StudioButton size="compact" disabled={!progress.fillColor} onClick={() => edit({ fillColor: '' })}>
            {t('stage.kinds.use_text_color', '继承文字色')}
          </StudioButton>
        </PropertyRow>
        <AssetRow
          label={t('stage.kinds.fill_image', '填充素材')}
          kind="images"
          value={progress.fillAssetId}
          onChange={(fillAssetId) => edit({ fillAssetId })}
        />
      </Section>
      <Section title={t('stage.kinds.plate_container', '进度条底板与容器')}>
        <ColorRow
          label={t('stage.kinds.plate_color', '底板颜色')}
          value={entity.visual.backgroundColor}
          onChange={(backgroundColor) => look.restyle({ backgroundType: 'color', backgroundColor })}
        />
        <StageCommonContainerVisual {...look} />
      </Section>
    </>
  );
}

/**
 * The two variable sources use the same words as a candidate's `sourceType`, which
 * `NumericBinding` compares with them.
 */
const sources = (t: TranslateFn) =>
  [
    {
      value: 'fixed',
      label: t('stage.kinds.fixed', '固定值'),
      description: t('stage.kinds.fixed_number', '直接填写一个固定数值'),
    },
    {
      value: 'global_var',
      label: t('stage.kinds.story', '全局变量'),
      description: t('stage.kinds.follows_variable_story', '跟随全局变量实时变化'),
    },
    {
      value: 'local_var',
      label: t('stage.kinds.stage', '局部变量'),
      description: t('stage.kinds.follows_variable_stage', '跟随本画面局部变量实时变化'),
    },
  ] as const;

/**
 * Binds a number to a fixed value or a variable. Changing the source clears the variable's name,
 * since it belongs to the old scope, but keeps `value`, so a return to the fixed source shows the
 * earlier number.
 */
function NumericBinding({
  label,
  input,
  edit,
}: {
  label: string;
  input: StageNumericInput;
  edit: Edit<StageNumericInput>;
}) {
  const { t } = useLanguage();
  // The record holds the bare name and the select the scoped key: "score" from the stage shows as
  // "local:score", and choosing it stores "score" again. An empty name selects the first option,
  // and choosing that one finds no candidate and stores an empty name.
  const { sourceType, variableName } = input;
  const { candidates } = useCardSurroundings();
  // System variables are candidates of the global scope, so numeric ones are listed with the
  // story's. With a fixed source the list is empty and isn't shown.
  const numbers = candidates.filter((candidate) => candidate.type === 'number' && candidate.sourceType === sourceType);
  return (
    <PropertyRow label={label}>
      <SegmentedControl
        options={sources(t)}
        value={sourceType}
        onChange={(next) => edit({ sourceType: next, variableName: '' })}
      />
      {sourceType === 'fixed' ? (
        <DebouncedNumberField ariaLabel={label} value={input.value} onCommit={(value) => edit({ value })} />
      ) : (
        <Select
          ariaLabel={t('stage.kinds.variable', '{label}变量', { label })}
          value={variableName && bindingCandidateKey(sourceType, variableName)}
          options={[
            { value: '', label: t('stage.kinds.choose_number_variable', '选择数值变量') },
            ...candidateOptions(numbers),
          ]}
          onChange={(key) => edit({ variableName: numbers.find(({ name }) => name === key)?.rawName ?? '' })}
        />
      )}
    </PropertyRow>
  );
}
