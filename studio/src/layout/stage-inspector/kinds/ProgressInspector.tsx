import { type StageEntity, type StageNumericInput, type StageProgressConfig, StageProgressConfigSchema } from '#schema';
import { ColorPickerInput, DebouncedNumberField, SegmentedControl } from '#studio/components/inputs/index.ts';
import { PropertyRow } from '#studio/components/inspector/index.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type Edit, editField, type StickerSectionProps } from '../card/edits.ts';
import { AssetRow, ColorRow, optionsOf, Section, Select, SelectRow } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import { bindingCandidateKey, candidateOptions } from '../card/variableCandidates.ts';
import { lookOf, StageCommonContainerVisual } from './look/containerRows.tsx';

const MODES = [
  { value: false, label: '正向增长' },
  { value: true, label: '反向剩余' },
];
const DIRECTIONS = optionsOf({
  left_to_right: '从左到右',
  right_to_left: '从右到左',
  bottom_to_top: '从下到上',
  top_to_bottom: '从上到下',
});

const progressOf = ({ progress }: StageEntity) => progress ?? StageProgressConfigSchema.parse({});

export function StageProgressInspector({ entity, update }: StickerSectionProps) {
  const progress = progressOf(entity);
  const edit = editField(update, 'progress', progressOf);
  const editInput = (name: 'input' | 'fullValue') =>
    editField(edit, name, (latest: StageProgressConfig) => latest[name]);
  const look = lookOf(entity.visual, update);
  return (
    <>
      <Section title="进度与填充">
        <NumericBinding label="当前值" input={progress.input} edit={editInput('input')} />
        <NumericBinding label="满值" input={progress.fullValue} edit={editInput('fullValue')} />
        <SelectRow
          label="进度模式"
          value={progress.reverse}
          options={MODES}
          onChange={(reverse) => edit({ reverse })}
        />
        <SelectRow
          label="填充方向"
          value={progress.direction}
          options={DIRECTIONS}
          onChange={(direction) => edit({ direction })}
        />
        <PropertyRow label="填充颜色">
          <ColorPickerInput
            value={progress.fillColor || entity.visual.fontColor}
            onChange={(fillColor) => edit({ fillColor })}
          />
          <StudioButton size="compact" onClick={() => edit({ fillColor: '' })}>
            继承文字色
          </StudioButton>
        </PropertyRow>
        <AssetRow
          label="填充素材"
          kind="images"
          value={progress.fillAssetId}
          onChange={(fillAssetId) => edit({ fillAssetId })}
        />
      </Section>
      <Section title="进度条底板与容器">
        <ColorRow
          label="底板颜色"
          value={entity.visual.backgroundColor}
          onChange={(backgroundColor) => look.restyle({ backgroundType: 'color', backgroundColor })}
        />
        <StageCommonContainerVisual {...look} />
      </Section>
    </>
  );
}

const SOURCES = [
  { value: 'fixed', label: '固定值', description: '直接填写一个固定数值' },
  { value: 'global_var', label: '全局变量', description: '跟随全局变量实时变化' },
  { value: 'local_var', label: '局部变量', description: '跟随本画面局部变量实时变化' },
] as const;

function NumericBinding({
  label,
  input,
  edit,
}: {
  label: string;
  input: StageNumericInput;
  edit: Edit<StageNumericInput>;
}) {
  const { sourceType, variableName } = input;
  const { candidates } = useCardSurroundings();
  const numbers = candidates.filter((candidate) => candidate.type === 'number' && candidate.sourceType === sourceType);
  return (
    <PropertyRow label={label}>
      <SegmentedControl
        options={SOURCES}
        value={sourceType}
        onChange={(next) => edit({ sourceType: next, variableName: '' })}
      />
      {sourceType === 'fixed' ? (
        <DebouncedNumberField ariaLabel={label} value={input.value} onCommit={(value) => edit({ value })} />
      ) : (
        <Select
          ariaLabel={`${label}变量`}
          value={variableName && bindingCandidateKey(sourceType, variableName)}
          options={[{ value: '', label: '选择数值变量' }, ...candidateOptions(numbers)]}
          onChange={(key) => edit({ variableName: numbers.find(({ name }) => name === key)?.rawName ?? '' })}
        />
      )}
    </PropertyRow>
  );
}
