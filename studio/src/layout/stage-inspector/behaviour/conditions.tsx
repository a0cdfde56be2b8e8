/*
 * Provides the editors for variable conditions, singly or as a group joined by all or any, and the
 * factory for a new condition. The single editor changes one condition through the `edit` it is
 * given, so it works the same for a sticker's own condition and for an item of a group. Variable
 * choices come from the card's surroundings. Typed comparison values are converted to a boolean or
 * number where possible before they are saved.
 */
import type { StageMultiCondition, StageVariableCondition, VariableValue } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { type Edit, editList, readNumber } from '../card/edits.ts';
import { DeleteButton, ListHead, optionsOf, Select } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import { candidateOptions, type VariableCandidate } from '../card/variableCandidates.ts';

/**
 * The symbols serve as both stored value and label, so they need no translation and can be built
 * once.
 */
const OPERATORS = (['==', '!=', '>=', '>', '<=', '<'] as const).map((value) => ({ value, label: value }));
const matchTypes = (t: TranslateFn) =>
  optionsOf({
    all: t('stage.behaviour.all', '且 (AND - 全部满足)'),
    any: t('stage.behaviour.any', '或 (OR - 任一满足)'),
  });

/**
 * Builds an equality test on the first candidate. With `score` as first candidate the result is
 * `score == 0`; callers that want a flag test pass `true` instead. Without candidates the variable
 * name is empty.
 */
export function createCondition(
  candidates: readonly VariableCandidate[],
  compareValue: VariableValue = 0,
): StageVariableCondition {
  const variableName = candidates[0]?.name ?? '';
  return { variableName, operator: '==', compareType: 'value', compareValue, compareVariable: '' };
}

/**
 * Turns typed text into the type it looks like: `true` becomes a boolean, `12` a number, and `abc`
 * stays text. Only the exact lower-case words count as booleans. A typed number is thus saved as a
 * number, not as a string of digits.
 */
function readCompareValue(text: string): VariableValue {
  if (text === 'true' || text === 'false') return text === 'true';
  // `??` rather than `||`, so that a number 0 is kept and does not fall back to the text.
  return readNumber(text) ?? text;
}

interface ConditionControlProps {
  condition: StageVariableCondition;
  edit: Edit<StageVariableCondition>;
}

/** One comparison of a variable with a fixed value or with another variable. */
export function StageVariableConditionControl({ condition, edit }: ConditionControlProps) {
  const { t } = useLanguage();
  const options = candidateOptions(useCardSurroundings().candidates);
  // Stands in for an empty name in both variable menus. The button that switches to a variable
  // comparison also stores it when `compareVariable` is empty, so the saved condition names the
  // variable its menu shows.
  const first = options[0]?.value ?? '';
  // Chooses between the second variable menu and the text field. Switching changes `compareType`
  // and leaves `compareValue` alone, so a fixed value reappears when the user switches back.
  const isWithVariable = condition.compareType === 'variable';
  return (
    <div className="sticker-line flex-1">
      <Select
        ariaLabel={t('stage.behaviour.variable', '条件变量')}
        className="is-wide"
        value={condition.variableName || first}
        options={options}
        onChange={(variableName) => edit({ variableName })}
      />
      <Select
        ariaLabel={t('stage.behaviour.comparison', '比较方式')}
        className="is-operator"
        menuMinWidth={72}
        value={condition.operator}
        options={OPERATORS}
        onChange={(operator) => edit({ operator })}
      />
      <StudioButton
        size="compact"
        variant={isWithVariable ? 'primary' : 'secondary'}
        title={
          isWithVariable
            ? t('stage.behaviour.compared_variable_click', '当前与变量对比，点击切换为固定值')
            : t('stage.behaviour.compared_fixed_value', '当前与固定值对比，点击切换为与另一变量对比')
        }
        onClick={() =>
          edit(({ compareType, compareVariable }) => ({
            compareType: compareType === 'variable' ? 'value' : 'variable',
            compareVariable: compareVariable || first,
          }))
        }
      >
        {isWithVariable ? t('stage.behaviour.var', '变') : t('stage.behaviour.val', '值')}
      </StudioButton>
      {isWithVariable ? (
        <Select
          ariaLabel={t('stage.behaviour.compared_variable', '对比变量')}
          value={condition.compareVariable || first}
          options={options}
          onChange={(compareVariable) => edit({ compareVariable })}
        />
      ) : (
        <DebouncedTextField
          ariaLabel={t('stage.behaviour.value_compare', '比较值')}
          placeholder={t('stage.behaviour.value', '比较值 (如: 1444)')}
          value={String(condition.compareValue)}
          onCommit={(text) => edit({ compareValue: readCompareValue(text) })}
        />
      )}
    </div>
  );
}

/**
 * Edits a list of conditions and how they are joined. The delete button appears only while there
 * are at least two, so the last condition cannot be removed here. Added conditions start as a
 * comparison with 0.
 */
export function StageMultiConditionEditor({
  group,
  edit,
}: {
  group: StageMultiCondition;
  edit: Edit<StageMultiCondition>;
}) {
  const { t } = useLanguage();
  const { candidates } = useCardSurroundings();
  // Wraps list changes as changes of the group's `conditions`. Each change is applied to the
  // latest list, and rows are addressed by index: `list.at(1)` edits the second condition, the one
  // numbered 2 on screen.
  const list = editList<StageVariableCondition>((change) =>
    edit(({ conditions }) => ({ conditions: change(conditions) })),
  );
  return (
    <div className="sticker-box">
      <ListHead
        addLabel={t('stage.behaviour.add_condition', '添加条件项')}
        onAdd={() => list.add(() => createCondition(candidates))}
      >
        <div className="sticker-line flex-1 basis-32">
          <span className="unity-unit">{t('stage.behaviour.match', '关系:')}</span>
          <Select
            ariaLabel={t('stage.behaviour.how_conditions_joined', '条件关系')}
            value={group.matchType}
            options={matchTypes(t)}
            onChange={(matchType) => edit({ matchType })}
          />
        </div>
      </ListHead>
      {group.conditions.map((condition, index) => (
        <div key={index} className="flex items-start gap-1">
          <div className="flex flex-col items-center gap-1">
            <span className="unity-unit leading-6">{index + 1}.</span>
            {group.conditions.length > 1 && (
              <DeleteButton
                label={t('stage.behaviour.delete_condition', '删除此条件项')}
                onClick={() => list.remove(index)}
              />
            )}
          </div>
          <StageVariableConditionControl condition={condition} edit={list.at(index)} />
        </div>
      ))}
    </div>
  );
}
