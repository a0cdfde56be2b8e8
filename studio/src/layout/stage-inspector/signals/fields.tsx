/** Fields that emitters and actions have in common. */
import clsx from 'clsx';
import type { VariableValue } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { type Edit, MAX_SECONDS, readNumber } from '../card/edits.ts';
import { Measure, optionsOf, Select } from '../card/rows.tsx';
import { candidateOptions, type VariableCandidate } from '../card/variableCandidates.ts';
import type { VariableMutation } from './actionList.ts';

/**
 * The keys are stored as the operator. The symbols read the same in each language, so `append` is
 * the one label that needs `t`.
 */
const operators = (t: TranslateFn) =>
  optionsOf({ add: '+', sub: '-', mul: '*', div: '/', set: '=', append: t('stage.signals.append', '追加') });

/** Reads the value of a variable change. Unlike in a condition, "true" stays a text, and a blank field counts as 0. */
const readMutationValue = (text: string): VariableValue => (text.trim() === '' ? 0 : (readNumber(text) ?? text));

interface MutationFieldsProps {
  mutation: VariableMutation;
  variables: readonly VariableCandidate[];
  edit: Edit<VariableMutation>;
}

/**
 * Each of the three fields sends a patch with its own value, so changing the operator leaves the
 * variable and the amount alone. The amount is shown as text and converted on commit: a cleared
 * field stores 0 and then reads "0", while text that isn't read as a number is stored exactly as
 * typed, outer spaces included.
 */
export function MutationFields({ mutation, variables, edit }: MutationFieldsProps) {
  const { t } = useLanguage();
  return (
    <div className="sticker-line">
      <Select
        ariaLabel={t('stage.signals.variable_change', '运算变量')}
        className="basis-24!"
        value={mutation.variableName}
        options={candidateOptions(variables)}
        onChange={(variableName) => edit({ variableName })}
      />
      <Select
        ariaLabel={t('stage.signals.how_changes', '运算方式')}
        className="is-operator"
        menuMinWidth={80}
        value={mutation.operator}
        options={operators(t)}
        onChange={(operator) => edit({ operator })}
      />
      <DebouncedTextField
        ariaLabel={t('stage.signals.how_much', '运算值')}
        className="text-center"
        value={String(mutation.value)}
        onCommit={(text) => edit({ value: readMutationValue(text) })}
      />
    </div>
  );
}

/**
 * Asks for nothing but `delaySec` in `edit`, so anything that has such a field can use it.
 */
export function DelayField({
  seconds,
  title,
  edit,
}: {
  /**
   * In seconds, set in steps of 0.1 from 0 to `MAX_SECONDS`. A delay above 0 is shown in bold, so
   * that it stands out from the usual 0.
   */
  seconds: number;
  title: string;
  edit: Edit<{ delaySec: number }>;
}) {
  const { t } = useLanguage();
  return (
    <Measure
      before={t('stage.signals.delay', '延时:')}
      unit="s"
      title={title}
      className={clsx(seconds > 0 && 'font-semibold')}
      placeholder="0"
      min={0}
      max={MAX_SECONDS}
      step={0.1}
      value={seconds}
      onCommit={(delaySec) => edit({ delaySec })}
    />
  );
}
