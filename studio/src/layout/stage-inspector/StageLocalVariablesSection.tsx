/*
 * Lists the local variables of the open stage in a section that folds, and lets the user add,
 * describe and delete them and set their start values. The cards and the row for a new variable
 * write to the stage session, and the list is drawn again from what the session then holds.
 * Variables are addressed by name, so the row for a new one refuses a name that is taken. The type
 * is chosen on adding, and the cards offer no way to change it or the name.
 */
import { ChevronDown, ChevronRight, Plus } from 'lucide-react';
import { useState } from 'react';
import type { StageLocalVariable } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { notify } from '#studio/components/notice.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { getStageSession, useStageSession } from '#studio/layout/stage/session/session.ts';
import { DeleteButton, optionsOf, Select } from './card/rows.tsx';

/**
 * The keys are the types a variable can have, and the picked key is stored as the type of the new
 * variable.
 */
const types = (t: TranslateFn) =>
  optionsOf({
    number: t('stage.inspector.number', '数值'),
    boolean: t('stage.inspector.switch', '开关'),
    string: t('stage.inspector.text', '文本'),
  });
/**
 * The start value of a new variable by its type, so that value and type agree from the beginning:
 * a new switch is off, a new number is 0.
 */
const FIRST_VALUES = { number: 0, boolean: false, string: '' };

/** Edits the variables that live only while their stage runs. */
export function StageLocalVariablesSection() {
  const { t } = useLanguage();
  const variables = useStageSession((session) => session.localVariables);
  // Starts folded. The count in the heading is drawn outside the folded part, so it can be seen
  // either way.
  const [isOpen, setIsOpen] = useState(false);
  // The scrolling list hides itself when it has no cards, so that it takes no gap above the row
  // for a new variable.
  return (
    <section className="flex flex-none flex-col gap-1.5 border-t border-line px-3 py-1.5">
      <div className="flex items-center gap-1">
        <button
          type="button"
          className="flex h-6 min-w-0 items-center gap-1 rounded-sm font-semibold"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
        >
          {isOpen ? <ChevronDown size={12} /> : <ChevronRight size={12} />}
          <span className="truncate">
            {t('stage.inspector.variables_stage', '本画面局部变量')} ({variables.length})
          </span>
        </button>
        <InspectorHelpPopover
          label={t('stage.inspector.about_local_variables', '局部变量说明')}
          text={t(
            'stage.inspector.local_help',
            '仅在当前画面生效；从默认值开始，可由组件信号修改并用于条件、文本联动；不会保存为全剧变量。',
          )}
        />
      </div>
      {isOpen && (
        <>
          <div className="flex max-h-42.5 flex-col gap-1.5 overflow-y-auto empty:hidden">
            {variables.map((variable, index) => (
              <VariableCard key={variable.id ?? index} variable={variable} />
            ))}
          </div>
          <AddVariableRow />
        </>
      )}
    </section>
  );
}

/**
 * One variable with its start value and its description. Both edits and the deletion find the
 * variable by `name`, which must therefore be unique within the stage.
 */
function VariableCard({ variable: { name, type, defaultValue, description } }: { variable: StageLocalVariable }) {
  const { t } = useLanguage();
  const update = useStageSession((session) => session.updateLocalVariable);
  // Shared by the three kinds of field. The update names `defaultValue` alone, as the description
  // has an update of its own.
  const setValue = (value: StageLocalVariable['defaultValue']) => update(name, { defaultValue: value });
  const valueField = {
    ariaLabel: t('stage.inspector.start_value', '{name} 初始值', { name }),
    className: 'unity-input w-17',
  };
  // The type picks the field. The switch is on for `true` itself and for no other value, while the
  // other two convert what is stored: a stored text `5` in a number variable is shown as the
  // number 5.
  return (
    <div className="sticker-box" role="group" aria-label={name}>
      <div className="sticker-line">
        <span className="min-w-0 flex-1 basis-16 truncate" title={`local:${name}`}>
          {name} <span className="text-faint">({type})</span>
        </span>
        <span className="flex items-center gap-1">
          {type === 'boolean' ? (
            <Checkbox checked={defaultValue === true} onChange={setValue}>
              {t('stage.inspector.starts', '初始值')}
            </Checkbox>
          ) : (
            <>
              <span className="unity-unit">{t('stage.inspector.starts', '初始值')}</span>
              {type === 'number' ? (
                <DebouncedNumberField {...valueField} value={Number(defaultValue)} onCommit={setValue} />
              ) : (
                <DebouncedTextField {...valueField} value={String(defaultValue)} onCommit={setValue} />
              )}
            </>
          )}
          <DeleteButton
            label={t('stage.inspector.delete_variable', '删除变量 {name}', { name })}
            onClick={() => getStageSession().deleteLocalVariable(name)}
          />
        </span>
      </div>
      <DebouncedTextField
        ariaLabel={t('stage.inspector.what', '{name} 用途说明', { name })}
        placeholder={t('stage.inspector.what_optional', '用途说明（可选）')}
        value={description}
        onCommit={(text) => update(name, { description: text })}
      />
    </div>
  );
}

function AddVariableRow() {
  const { t } = useLanguage();
  const [typed, setTyped] = useState('');
  const [type, setType] = useState<StageLocalVariable['type']>('number');
  const add = () => {
    // Spaces around the name are dropped, so ` hp ` is added as `hp`. A name of spaces alone does
    // nothing and shows no notice.
    const name = typed.trim();
    if (!name) return;
    // Read at the moment of adding, so the check sees the current variables without this row
    // having to follow them.
    const { localVariables, snapshot, addLocalVariable } = getStageSession();
    // A local variable may share its name neither with another of the stage nor with one in the
    // work's `importantInfo`. The comparison is exact, so `HP` and `hp` are two names. Without a
    // snapshot the local ones alone are checked.
    if ([...localVariables, ...(snapshot?.variables.importantInfo ?? [])].some((variable) => variable.name === name)) {
      notify('error', t('stage.inspector.there_already_variable', '变量名已存在，请使用不同名称'));
      // The typed name stays in the field, so the user can alter it.
      return;
    }
    addLocalVariable(name, type, FIRST_VALUES[type]);
    // Empties the name but keeps the type, so several variables of one type can be added in a row.
    setTyped('');
  };
  // Enter adds the variable, except while an input method is composing, when the key belongs to
  // the text being composed.
  return (
    <div className="sticker-line pb-1">
      <input
        className="studio-input"
        aria-label={t('stage.inspector.name_new_local', '新局部变量名')}
        placeholder={t('stage.inspector.new_variable', '新变量名')}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && add()}
      />
      <Select
        ariaLabel={t('stage.inspector.variable_type', '变量类型')}
        className="is-operator"
        menuMinWidth={88}
        value={type}
        options={types(t)}
        onChange={setType}
      />
      <IconButton variant="secondary" label={t('stage.inspector.add_local_variable', '新增局部变量')} onClick={add}>
        <Plus />
      </IconButton>
    </div>
  );
}
