/*
 * Switches between the editors for variables and for props, with the number of entries on each
 * tab. The chosen tab is local state, but a parent can ask for one through forceSubTab. Such a
 * request is taken over while rendering and then reported as consumed, so that the parent can
 * withdraw it.
 */
import { useEffect, useState } from 'react';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { type InventoryKind } from '#studio/state/edits/inventory.ts';
import { ItemsEditorPane, type ItemsEditorPaneProps } from './ItemsEditorPane.tsx';
import { VariablesEditorPane, type VariablesEditorPaneProps } from './VariablesEditorPane.tsx';

export interface VariablesAndPropsPaneProps extends VariablesEditorPaneProps, ItemsEditorPaneProps {
  /** Opens the tab for variables or the one for props. */
  forceSubTab?: InventoryKind | undefined;
  onForceSubTabConsumed: () => void;
}

/** Edits what the story can remember about a viewer: variables and props. */
export function VariablesAndPropsPane(props: VariablesAndPropsPaneProps) {
  const { t } = useLanguage();
  const { snapshot, forceSubTab, onForceSubTabConsumed, ...edits } = props;
  const [subTab, setSubTab] = useState<InventoryKind>('variables');
  // Setting state while rendering makes React start over before it draws the children, so the old
  // tab does not flash up. The comparison ends the repetition.
  if (forceSubTab && forceSubTab !== subTab) setSubTab(forceSubTab);
  // As long as the request stands, the line above puts its tab back, so the user could not switch
  // away until the parent clears it.
  useEffect(() => {
    if (forceSubTab) onForceSubTabConsumed();
  }, [forceSubTab, onForceSubTabConsumed]);

  // Without a snapshot both lists are empty and the tabs count 0.
  const { importantInfo = [], props: items = [] } = snapshot?.variables ?? {};
  return (
    <div className="inventory-pane">
      <SegmentedControl
        options={[
          {
            value: 'variables',
            label: t('left_sidebar.variables.variables_tab', '数值变量 ({count})', { count: importantInfo.length }),
            description: t('left_sidebar.variables.tab_tip', '管理剧情数值（生命值、好感度、金币等）'),
          },
          {
            value: 'items',
            label: t('left_sidebar.variables.props_tab', '道具线索 ({count})', { count: items.length }),
            description: t('left_sidebar.items.tab_tip', '管理开关型道具与破案线索（持有/未持有）'),
          },
        ]}
        value={subTab}
        onChange={setSubTab}
      />
      {subTab === 'variables' ? (
        <VariablesEditorPane snapshot={snapshot} {...edits} />
      ) : (
        <ItemsEditorPane snapshot={snapshot} {...edits} />
      )}
    </div>
  );
}
