/*
 * Supplies the shared event editor with what is particular to a branch's conditions: texts,
 * operators, state wording and number reading. The configuration is a constant, and the component
 * adds the list to edit and a badge. The remaining props, among them the edit callbacks, pass
 * through unchanged.
 */
import type { PloqCondition } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { EventEditor, type EventKind, type EventListProps } from './EventEditor.tsx';

const COMPARISONS = [
  { value: '>=', label: '>=' },
  { value: '<=', label: '<=' },
  { value: '>', label: '>' },
  { value: '<', label: '<' },
  { value: '==', label: '=' },
  { value: '!=', label: '≠' },
] as const;

const SAMENESS = [
  { value: '==', label: ['inspector.interaction.op_eq_word', '等于'] },
  { value: '!=', label: ['inspector.interaction.op_neq_word', '不等于'] },
] as const;

const CONDITIONS: EventKind = {
  texts: {
    title: ['inspector.interaction.cond_section_title', '条件'],
    add: ['inspector.interaction.add_cond_btn', '添加条件'],
    none: ['inspector.interaction.empty_cond_tip', '暂无条件'],
    target: ['inspector.interaction.cond_var_aria', '条件 {n} 变量或道具'],
    operator: ['inspector.interaction.cond_op_aria', '条件 {n} 比较方式'],
    value: ['inspector.interaction.cond_value_aria', '条件 {n} 目标值'],
    remove: ['inspector.interaction.cond_remove_aria', '删除条件 {n}'],
    removeTitle: ['inspector.interaction.cond_remove_title', '删除此门槛'],
  },
  // A prop compared with == gets no operators, as its two item states already say whether it is
  // owned. A prop stored with != gets both, and so do booleans and strings.
  operatorsFor: ({ type, isProp }, operator) => {
    if (type === 'number') return COMPARISONS;
    return isProp && operator === '==' ? [] : SAMENESS;
  },
  itemStates: [
    ['inspector.interaction.prop_own', '拥有'],
    ['inspector.interaction.prop_not_own', '未持有'],
  ],
  switchStates: [
    ['inspector.interaction.bool_yes', '是'],
    ['inspector.interaction.bool_no', '否'],
  ],
  placeholderFor: () => ['inspector.interaction.cond_value_placeholder', '目标数值'],
  // A typed number is kept as it is, so a threshold of 2.5 stays 2.5.
  readNumber: (typed) => typed,
};

/** Edits the conditions for taking a branch. */
export function OptionConditionEditor({ conditions, ...list }: EventListProps & { conditions: PloqCondition[] }) {
  const { t } = useLanguage();
  // With no condition or one this is false, which React renders as nothing.
  const badge = conditions.length > 1 && (
    <span
      className="event-badge"
      title={t('inspector.interaction.cond_and_hint', '当前播放引擎规则：所有条件必须同时满足 (AND)')}
    >
      {t('inspector.interaction.cond_and_label', '全部满足')}
    </span>
  );
  return <EventEditor {...list} kind={CONDITIONS} events={conditions} badge={badge} />;
}
