/*
 * Supplies the shared event editor with what is particular to a branch's effects. Operators follow
 * the target's type, the placeholder follows the operator, and typed numbers are rounded to whole
 * ones. The component holds no state and passes the edit callbacks on with its other props.
 */
import type { PloqVariableEffect } from '#schema';
import { EventEditor, type EventKind, type EventListProps } from './EventEditor.tsx';

const SET = { value: '=', label: '=' } as const;
const OPERATIONS = [
  { value: '+', label: '+' },
  { value: '-', label: '-' },
  { value: '*', label: '×' },
  { value: '/', label: '÷' },
  SET,
] as const;

const EFFECTS: EventKind = {
  texts: {
    title: ['inspector.interaction.eff_section_title', '效果'],
    add: ['inspector.interaction.add_eff_btn', '添加效果'],
    none: ['inspector.interaction.empty_eff_tip', '暂无效果'],
    target: ['inspector.interaction.eff_var_aria', '效果 {n} 变量或道具'],
    operator: ['inspector.interaction.eff_op_aria', '效果 {n} 运算方式'],
    value: ['inspector.interaction.eff_value_aria', '效果 {n} 目标值'],
    remove: ['inspector.interaction.eff_remove_aria', '删除效果 {n}'],
    removeTitle: ['inspector.interaction.eff_remove_title', '删除此副作用'],
  },
  // Numbers allow arithmetic as well as setting, while booleans and strings can only be set. A
  // prop gets no operators, because gaining or losing it is expressed by the value alone.
  operatorsFor: ({ type, isProp }) => {
    if (type === 'number') return OPERATIONS;
    return isProp ? [] : [SET];
  },
  itemStates: [
    ['inspector.interaction.prop_gain', '获得'],
    ['inspector.interaction.prop_lose', '失去'],
  ],
  switchStates: [
    ['inspector.interaction.bool_set_yes', '设为是'],
    ['inspector.interaction.bool_set_no', '设为否'],
  ],
  // The same number is a new value under = but an operand under the other operators.
  placeholderFor: (operator) =>
    operator === '='
      ? ['inspector.interaction.eff_set_placeholder', '设定值']
      : ['inspector.interaction.eff_delta_placeholder', '变化量'],
  // Adding 0 turns -0 into 0.
  readNumber: (typed) => Math.round(typed) + 0,
};

/** Edits the changes of variables and props that taking a branch causes. */
export function OptionEffectEditor({ effects, ...list }: EventListProps & { effects: PloqVariableEffect[] }) {
  return <EventEditor {...list} kind={EFFECTS} events={effects} />;
}
