/*
 * Connects the general inventory editor to props and supplies the sheet for one prop. The host's
 * snapshot and update callback are passed on, while deletion goes through a callback of its own
 * because it also touches what uses the prop. The sheet keeps no copy of the prop: each field
 * shows the current value and sends only its own change. Missing optional values are given a
 * default for display, and that default is not written until the user edits the field.
 */
import { useId } from 'react';
import type { PloqProp } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { ITEMS, readNames } from '#studio/state/edits/inventory.ts';
import { ChangeToastSection, type ChangeToastSectionProps } from './ChangeToastSection.tsx';
import { CheckRow } from './CheckRow.tsx';
import { DescriptionSection } from './DescriptionSection.tsx';
import { type EntryEdits, InventoryEditor, type InventoryHost } from './InventoryEditor.tsx';

export interface ItemsEditorPaneProps extends InventoryHost {
  /**
   * Receives the key of the prop once the user has confirmed the deletion.
   */
  onDeletePropCascade: (propId: string) => void;
}

/**
 * Only a strict true counts as held, so a missing value means not held. The mark on the tab and
 * the radio buttons both use this, which keeps them in agreement.
 */
const isHeldAtStart = ({ defaultValue }: PloqProp) => defaultValue === true;

/** Edits the props, which viewers find and carry: keys, evidence, testimonies. */
export function ItemsEditorPane({ onDeletePropCascade, ...host }: ItemsEditorPaneProps) {
  return (
    <InventoryEditor {...host} inventory={ITEMS} isHeld={isHeldAtStart} onDelete={onDeletePropCascade}>
      {(prop, edits) => <ItemSheet prop={prop} images={host.snapshot?.resources?.images} {...edits} />}
    </InventoryEditor>
  );
}

/**
 * Takes the type of images from the toast section, to which the sheet passes it unchanged.
 */
interface ItemSheetProps extends Pick<ChangeToastSectionProps, 'images'>, EntryEdits<PloqProp> {
  prop: PloqProp;
}

function ItemSheet({ prop, images, onChange, onChangeToast }: ItemSheetProps) {
  const { t } = useLanguage();
  // An id unique to this sheet, since radio buttons that share a name in a document exclude one
  // another.
  const radioGroup = useId();
  const categoryLabel = t('left_sidebar.items.category', '线索类别');
  const suspectsLabel = t('left_sidebar.items.suspects', '关联嫌疑人');
  // Three of these may be missing. Without isPersistent the prop shows as persistent, because only
  // an explicit false unchecks the box; without category it shows as 'item'; without
  // relatedCharacters the field is empty.
  const { name, isPersistent, category, relatedCharacters, changeToast, description } = prop;
  const nameLabel = t('left_sidebar.items.name_label', '道具名称');
  // Exactly one of the two is checked, as isHeldAtStart gives either true or false. The texts
  // double as React keys, so they must differ in each language.
  const holdings = [
    { text: t('left_sidebar.items.held', '持有'), isHeld: true },
    { text: t('inspector.interaction.prop_not_own', '未持有'), isHeld: false },
  ];
  // The name field has to stay the first input here, because InventoryEditor focuses the first one
  // it finds for a new prop. The suspects are a list shown as one text: ['A', 'B'] appears as "A,
  // B", and on commit readNames turns the whole text into the list that replaces the old one.
  return (
    <>
      <UnityComponent title={t('left_sidebar.items.section_main', '道具基本属性 CONFIG')}>
        <PropertyRow label={nameLabel}>
          <DebouncedTextField ariaLabel={nameLabel} value={name} onCommit={(text) => onChange({ name: text })} />
        </PropertyRow>
        <PropertyRow label={t('left_sidebar.items.initial_status', '初始持有')}>
          {holdings.map(({ text, isHeld }) => (
            <label key={text} className="studio-checkbox mr-2">
              <input
                type="radio"
                name={radioGroup}
                checked={isHeldAtStart(prop) === isHeld}
                onChange={() => onChange({ defaultValue: isHeld })}
              />
              {text}
            </label>
          ))}
        </PropertyRow>
        <CheckRow
          label={t('left_sidebar.items.persistent_label', '持久化')}
          text={t('left_sidebar.items.persistent_toggle', '跨时空永久保留（线索/钥匙）')}
          help={t('left_sidebar.items.persistent_hint', '开启后获得即永久点亮，时光回溯或切换分支均不丢失')}
          checked={isPersistent !== false}
          onChange={(isKept) => onChange({ isPersistent: isKept })}
        />
        <PropertyRow label={categoryLabel}>
          <RowSelect<NonNullable<PloqProp['category']>>
            ariaLabel={categoryLabel}
            value={category ?? 'item'}
            options={[
              { value: 'item', label: t('left_sidebar.items.category_item', '普通道具 (Item)') },
              { value: 'physical', label: t('left_sidebar.items.category_physical', '核心物证 (Physical)') },
              { value: 'testimony', label: t('left_sidebar.items.category_testimony', '人证口供 (Testimony)') },
              { value: 'timeline', label: t('left_sidebar.items.category_timeline', '时间线线索 (Timeline)') },
            ]}
            onChange={(value) => onChange({ category: value })}
          />
        </PropertyRow>
        <PropertyRow label={suspectsLabel}>
          <DebouncedTextField
            ariaLabel={suspectsLabel}
            placeholder={t('left_sidebar.items.suspects_example', '如：露比, 市长（逗号分隔）')}
            // Commits only when the field is left; else a pause after a comma would remove the comma.
            debounceMs={Infinity}
            value={(relatedCharacters ?? []).join(', ')}
            onCommit={(text) => onChange({ relatedCharacters: readNames(text) })}
          />
        </PropertyRow>
      </UnityComponent>
      <ChangeToastSection value={changeToast} images={images} onChange={onChangeToast} />
      <DescriptionSection
        title={t('left_sidebar.items.section_desc', '详细描述 DESCRIPTION')}
        placeholder={t(
          'left_sidebar.items.description_example',
          '可在此填写该线索、道具、或背包卡片的收集途径或在剧情中触发关联时段的说明...',
        )}
        value={description}
        onCommit={(text) => onChange({ description: text })}
      />
    </>
  );
}
