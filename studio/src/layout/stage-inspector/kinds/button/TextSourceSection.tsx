/*
 * Lets the author choose between fixed text, a system text and a variable, and shows the fields
 * that belong to the choice. The mode is not stored; it is derived from the source type in the
 * sticker's data binding. Fixed text is saved in the sticker's visual settings, while the source,
 * the prefix and the suffix are saved in the binding. The variables on offer and the kind of stage
 * come from the card's surroundings.
 */
import { type StageDataBinding, type StageEntity, type StageSystemTextKey, StageSystemTextKeySchema } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { editField, type StickerSectionProps } from '../../card/edits.ts';
import { Note, Section, SelectRow } from '../../card/rows.tsx';
import { useCardSurroundings } from '../../card/surroundings.ts';
import { bindingCandidateKey, candidateOptions, type VariableCandidate } from '../../card/variableCandidates.ts';

/**
 * Chinese fallbacks for the option labels. The Record type makes the compiler demand an entry for
 * each key of the schema.
 */
const SYSTEM_TEXTS: Record<StageSystemTextKey, string> = {
  'ending.headline': '结局标题',
  'ending.subtext': '结局说明',
  'ending.retry': '结局重试按钮',
  'ending.starmap': '结局星图按钮',
  'loading.message': '加载状态文本',
  'loading.button': '加载操作按钮',
};

/**
 * Translation ids use an underscore where the key has a dot, so ending.headline looks up
 * stage.inspector.system_text.ending_headline. Only the first dot is replaced, which is enough
 * because each key has just one.
 */
const systemTextOptionLabel = (key: StageSystemTextKey, t: TranslateFn) =>
  t(`stage.inspector.system_text.${key.replace('.', '_')}`, SYSTEM_TEXTS[key]);

/**
 * Four stored source types become three modes. Global and local variables share one, because the
 * chosen candidate itself says which of the two it is.
 */
const MODES = { none: 'none', system_text: 'system', global_var: 'variable', local_var: 'variable' } as const;

/**
 * Without a candidate this gives a global binding with an empty name, which the variable list
 * shows as its empty option. That is also how choosing the empty option clears the variable.
 */
const boundTo = (candidate: VariableCandidate | undefined): Partial<StageDataBinding> => ({
  sourceType: candidate?.sourceType ?? 'global_var',
  variableName: candidate?.rawName ?? '',
});

/** Chooses where a sticker's text comes from: the author, a variable, or the player. */
export function StageTextSourceInspector({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const { candidates, stageKind } = useCardSurroundings();
  // The prefix and suffix are shown for system texts and variables alike, and replaced by the
  // fixed text field in the none mode.
  const { sourceType, systemTextKey, variableName, prefixText, suffixText } = entity.dataBinding;
  const edit = editField(update, 'dataBinding', (latest: StageEntity) => latest.dataBinding);
  const mode = MODES[sourceType];
  // Works from the latest binding, so a switch can pick up what an earlier mode left there.
  const chooseMode = (next: typeof mode) =>
    edit((latest) => {
      // Sends only the source type. The variable name and the system key are not cleared here, and
      // the branches below look them up when the author switches back.
      if (next === 'none') return { sourceType: 'none' };
      // Prefers the variable named before, if it is still among the candidates, and otherwise
      // takes the first one. With no candidates at all, the binding gets an empty name.
      if (next === 'variable')
        return boundTo(candidates.find(({ rawName }) => rawName === latest.variableName) ?? candidates[0]);
      // Used only when no system text was chosen before. A loading stage starts with its message,
      // and any other stage with the ending's headline.
      const firstKey = stageKind === 'loading' ? 'loading.message' : 'ending.headline';
      return { sourceType: 'system_text', systemTextKey: latest.systemTextKey ?? firstKey };
    });
  const textLabel = t('stage.inspector.static_text', '文案内容');
  const noVariable = t('stage.inspector.select_variable', '选择绑定的变量');
  const prefixLabel = t('stage.inspector.text_prefix', '前缀');
  const suffixLabel = t('stage.inspector.text_suffix', '后缀');
  return (
    <Section title={t('stage.inspector.group_text_binding', '文本内容与数据联动')}>
      <PropertyRow label={t('stage.inspector.text_mode', '文本模式')}>
        <SegmentedControl<typeof mode>
          options={[
            { value: 'system', label: t('stage.inspector.mode_system_text', '系统文本') },
            { value: 'none', label: t('stage.inspector.mode_static', '固定文本') },
            { value: 'variable', label: t('stage.inspector.mode_dynamic', '联动变量显示') },
          ]}
          value={mode}
          onChange={chooseMode}
        />
      </PropertyRow>
      {mode === 'system' && (
        <>
          <SelectRow
            label={t('stage.inspector.system_text_source', '系统文本来源')}
            placeholder={t('stage.inspector.system_text_select', '选择系统文本')}
            value={systemTextKey}
            options={StageSystemTextKeySchema.options.map((value) => ({
              value,
              label: systemTextOptionLabel(value, t),
            }))}
            onChange={(key) => edit({ systemTextKey: key })}
          />
          <Note>
            {t(
              'stage.inspector.system_text_hint',
              '随当前结局主题与语言动态显示；不会改写固定文本。加载文本来自宿主加载状态。',
            )}
          </Note>
        </>
      )}
      {mode === 'variable' && (
        <SelectRow
          label={t('stage.inspector.bound_variable', '绑定变量')}
          placeholder={noVariable}
          value={variableName && bindingCandidateKey(sourceType, variableName)}
          options={[{ value: '', label: noVariable }, ...candidateOptions(candidates)]}
          onChange={(key) => edit(boundTo(candidates.find(({ name }) => name === key)))}
        />
      )}
      {mode === 'none' ? (
        <PropertyRow label={textLabel}>
          <DebouncedTextField
            ariaLabel={textLabel}
            value={entity.visual.text}
            onCommit={(text) => update({ visual: { text } })}
          />
        </PropertyRow>
      ) : (
        <PropertyRow label={t('stage.inspector.prefix_suffix', '前缀/后缀')}>
          <DebouncedTextField
            ariaLabel={prefixLabel}
            placeholder={prefixLabel}
            value={prefixText}
            onCommit={(text) => edit({ prefixText: text })}
          />
          <DebouncedTextField
            ariaLabel={suffixLabel}
            placeholder={suffixLabel}
            value={suffixText}
            onCommit={(text) => edit({ suffixText: text })}
          />
        </PropertyRow>
      )}
    </Section>
  );
}
