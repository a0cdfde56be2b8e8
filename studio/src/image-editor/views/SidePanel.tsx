/*
 * Draws the editor's tab bar and, below it, the panel of the active tab. The active tab lives in
 * the editor's state: a tab button sets it through `setActiveTab`, and the panel is then looked up
 * in a table. The panel sits in a fieldset, so a locked editor disables its form controls
 * together.
 */
import type { ComponentType } from 'react';
import { AiLayersPanel } from '../ai/AiLayersPanel.tsx';
import { setActiveTab } from '../core/commands.ts';
import { type EditorTab, isLocked, isTabDirty, TAB_KEYS } from '../core/state.ts';
import { useEditor, useEditorState, useTexts } from './context.ts';
import { AdjustPanel } from './panels/AdjustPanel.tsx';
import { CropPanel } from './panels/CropPanel.tsx';
import { DrawPanel } from './panels/DrawPanel.tsx';
import { FilterPanel } from './panels/FilterPanel.tsx';
import { LayersPanel } from './panels/LayersPanel.tsx';
import { TextPanel } from './panels/TextPanel.tsx';
import { TransformPanel } from './panels/TransformPanel.tsx';
import { useTab } from './tabs.ts';

/**
 * The `Record` type makes a tab without a panel a type error.
 */
const PANELS: Record<EditorTab, ComponentType> = {
  crop: CropPanel,
  adjust: AdjustPanel,
  filter: FilterPanel,
  transform: TransformPanel,
  text: TextPanel,
  layers: LayersPanel,
  draw: DrawPanel,
  aiLayers: AiLayersPanel,
};

/**
 * While the background is hidden, these tabs show a notice above their controls.
 */
const FOR_THE_BASE_IMAGE: readonly EditorTab[] = ['adjust', 'filter'];

export function SidePanel() {
  const t = useTexts('imageNode.editorControlPanel');
  const activeTab = useEditorState((state) => state.activeTab);
  // The hook stands left of `&&` so that it runs on every render, whichever tab is active.
  const isInVain = useEditorState(({ edit }) => edit.bgHidden) && FOR_THE_BASE_IMAGE.includes(activeTab);
  // The wrapper below is keyed by the tab, so a switch mounts a new element: scroll position and
  // local state of the former panel are dropped.
  const Panel = PANELS[activeTab];
  return (
    <>
      <nav className="image-tabs" aria-label={useTexts('imageNode.editorSidebar')('ariaLabel', '图片编辑工具')}>
        {TAB_KEYS.map((tab) => (
          <TabButton key={tab} tab={tab} isActive={tab === activeTab} />
        ))}
      </nav>
      <div key={activeTab} className="min-h-0 flex-1 overflow-x-hidden overflow-y-auto">
        <fieldset className="image-panel" disabled={useEditorState(isLocked)}>
          {isInVain && (
            <p className="image-notice">
              {t(
                'transparentBgHint',
                '透明背景已启用，该面板对底图的调色/滤镜均不生效。如需恢复，请在「图层」中取消隐藏背景。',
              )}
            </p>
          )}
          <Panel />
        </fieldset>
      </div>
    </>
  );
}

function TabButton({ tab, isActive }: { tab: EditorTab; isActive: boolean }) {
  const editor = useEditor();
  const { label, Icon } = useTab(tab);
  // The dot appears only on tabs that are not active.
  const isDirty = useEditorState((state) => isTabDirty(state, tab));
  return (
    <button type="button" title={label} aria-current={isActive} onClick={() => setActiveTab(editor, tab)}>
      <Icon size={15} />
      <span className="max-w-full truncate">{label}</span>
      {isDirty && !isActive && <i className="image-dot absolute top-1 right-1 bg-warn" />}
    </button>
  );
}
