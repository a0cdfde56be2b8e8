/*
 * Connects the general inventory editor to variables and supplies the sheet for one variable. The
 * sheet shows the name, the initial value, the bounds, the change notice and the description, all
 * read from the current snapshot. Each field sends just its own change through the edits it was
 * handed, and the result returns with the next snapshot. No held mark is passed on, as that
 * belongs to props.
 */
import type { PloqVariable } from '#schema';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { UnityDurationInput } from '#studio/components/inputs/UnityDurationInput.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { shownNumber, VARIABLES } from '#studio/state/edits/inventory.ts';
import { ChangeToastSection, type ChangeToastSectionProps } from './ChangeToastSection.tsx';
import { DescriptionSection } from './DescriptionSection.tsx';
import { type EntryEdits, InventoryEditor, type InventoryHost } from './InventoryEditor.tsx';

export interface VariablesEditorPaneProps extends InventoryHost {
  /**
   * Called after the user has confirmed, with the key that the inventory gives the variable. The
   * label on the tab is not what is passed.
   */
  onDeleteVariableCascade: (name: string) => void;
}

/** Edits the variables of the story, such as health, affection and coins. */
export function VariablesEditorPane({ onDeleteVariableCascade, ...host }: VariablesEditorPaneProps) {
  return (
    <InventoryEditor {...host} inventory={VARIABLES} onDelete={onDeleteVariableCascade}>
      {(variable, edits) => <VariableSheet variable={variable} images={host.snapshot?.resources?.images} {...edits} />}
    </InventoryEditor>
  );
}

/**
 * The images come from the snapshot's resources and serve only the icon picker of the change
 * notice.
 */
interface VariableSheetProps extends Pick<ChangeToastSectionProps, 'images'>, EntryEdits<PloqVariable> {
  variable: PloqVariable;
}

function VariableSheet({ variable, images, onChange, onChangeToast }: VariableSheetProps) {
  const { t } = useLanguage();
  // A missing min or max means no bound on that side, and the initial value's input then gets
  // -Infinity or Infinity. With max 10, typing 15 as the initial value stores 10.
  const { displayName, initialValue, min, max, description, changeToast } = variable;
  const nameLabel = t('left_sidebar.variables.name_label', '变量名称');
  // Shown as the placeholder of both bound fields, so an empty one reads as "none" and not as
  // zero.
  const unbounded = t('left_sidebar.variables.range_unbounded', '无');
  // The name field has to stay the first input, because InventoryEditor focuses the first one it
  // finds for a new variable. Emptying a bound commits undefined, which stands for no bound,
  // whereas a typed 0 is kept as a bound, since ?? replaces only null and undefined. A bound's
  // commit names that bound alone and leaves the initial value out of the change.
  return (
    <>
      <UnityComponent title={t('left_sidebar.variables.section_main', '变量属性 CONFIG')}>
        <PropertyRow label={nameLabel}>
          <DebouncedTextField
            ariaLabel={nameLabel}
            value={displayName}
            onCommit={(name) => onChange({ displayName: name })}
          />
        </PropertyRow>
        <PropertyRow label={t('left_sidebar.variables.init_val', '初始数值')}>
          <UnityDurationInput
            precision={0}
            min={min ?? -Infinity}
            max={max ?? Infinity}
            value={shownNumber(initialValue)}
            onChange={(value) => onChange({ initialValue: value })}
          />
        </PropertyRow>
        <PropertyRow label={t('left_sidebar.variables.range_lbl', '取值约束')}>
          <label className="inventory-bound">
            Min
            <DebouncedNumberField
              allowEmpty
              value={min}
              placeholder={unbounded}
              title={t('left_sidebar.variables.min_hint', '留空 = 无下界；运行期写入会被钳制到已设范围')}
              onCommit={(bound) => onChange({ min: bound ?? undefined })}
            />
          </label>
          <label className="inventory-bound">
            Max
            <DebouncedNumberField
              allowEmpty
              value={max}
              placeholder={unbounded}
              title={t('left_sidebar.variables.max_hint', '留空 = 无上界；运行期写入会被钳制到已设范围')}
              onCommit={(bound) => onChange({ max: bound ?? undefined })}
            />
          </label>
        </PropertyRow>
      </UnityComponent>
      <ChangeToastSection
        value={changeToast}
        images={images}
        hintAnchor="variables-change-toast"
        onChange={onChangeToast}
      />
      <DescriptionSection
        title={t('left_sidebar.variables.section_desc', '详细描述 DESCRIPTION')}
        placeholder={t(
          'left_sidebar.variables.description_example',
          '可在此填写该属性值的业务用途及剧情条件逻辑约束介绍...',
        )}
        value={description}
        onCommit={(text) => onChange({ description: text })}
      />
    </>
  );
}
