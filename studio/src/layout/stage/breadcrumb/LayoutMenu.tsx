/*
 * Builds a dropdown for inserting and saving presets and for clearing or restoring a stage's
 * layout. The preset hook and the layout hook supply both the handlers and the dialogs; this
 * component turns the handlers into menu entries and renders the dialogs beside the menu. A pick
 * comes back as an id, which is looked up among the entries of the same render to find what to
 * run. Clear and restore are listed only while the layout hook returns a handler for them.
 */
import { ChevronDown, Layers, RotateCcw, Save, Trash2 } from 'lucide-react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { stageKindOf } from '#studio/layout/stage-inspector/card/surroundings.ts';
import type { StageTarget } from '#studio/state/view/viewState.ts';
import { useStagePresets } from '../presets/useStagePresets.tsx';
import { useStageSession } from '../session/session.ts';
import { useStageViewEditorLayoutActions } from './layoutActions.tsx';

/** The menu with the presets, and with the actions that replace the whole layout. */
export function StageBreadcrumbLayoutMenu({ target }: { target: StageTarget }) {
  const { t } = useLanguage();
  // Selects a boolean instead of the entities, so the menu renders again when the stage becomes
  // empty or gets its first sticker, not on each edit.
  const hasStickers = useStageSession(({ entities }) => entities.length > 0);
  const { presets, savePreset, insertPreset, dialogs } = useStagePresets();
  const { onClearStageLayout, onRestoreStageLayout, layoutDialog } = useStageViewEditorLayoutActions(target);

  const saveLabel =
    target.targetType === 'preset'
      ? t('stage.action.save_preset_changes', '保存修改')
      : t('stage.action.save_preset', '保存预制件');
  const restoreLabel =
    target.targetType === 'loading'
      ? t('stage.action.restore_loading_title', '恢复默认启动页')
      : t('stage.action.restore_layout', '恢复默认排版');
  // Holds a function or undefined and serves only as a condition: the divider and the heading
  // appear if at least one of the two actions exists.
  const hasLayoutActions = onClearStageLayout ?? onRestoreStageLayout;
  // Conditions leave `false` or `undefined` in this list, and the filter below takes them out.
  // Each id must be unique, since a pick runs the first entry with that id.
  const entries: ((DropdownMenuItem & { run?: () => unknown }) | false | undefined)[] = [
    { id: 'presets', header: true, label: t('stage.action.presets_section', '预制件') },
    { id: 'insert', header: true, label: t('stage.action.insert_preset', '插入预制件') },
    ...presets.map((preset, index) => ({
      id: `preset:${index}`,
      label: preset.name,
      icon: <Layers size={14} />,
      // Bound to this very preset. The id is built from the index, so two presets with the same
      // name still run their own entry.
      run: () => insertPreset(preset),
    })),
    presets.length === 0 && {
      id: 'empty',
      disabled: true,
      label:
        stageKindOf(target) === 'ending'
          ? t('stage.action.no_ending_presets', '暂无结局预制件')
          : t('stage.action.no_presets', '当前工程暂无画面预制件'),
    },
    { id: 'save', label: saveLabel, icon: <Save size={14} />, run: savePreset },
    hasLayoutActions && { id: 'layout-divider', separator: true },
    hasLayoutActions && { id: 'layout', header: true, label: t('stage.action.layout_section', '画面排版') },
    onRestoreStageLayout && {
      id: 'restore',
      label: restoreLabel,
      icon: <RotateCcw size={14} />,
      run: onRestoreStageLayout,
    },
    onClearStageLayout && {
      id: 'clear',
      label: t('stage.action.clear_layout', '清空画面'),
      icon: <Trash2 size={14} />,
      danger: true,
      disabled: !hasStickers,
      run: onClearStageLayout,
    },
  ];
  const items = entries.filter((entry) => !!entry);
  return (
    <div role="group" aria-label={t('stage.action.layout_group', '预制件与画面操作')}>
      <DropdownMenu
        align="end"
        minWidth={240}
        items={items}
        onPick={(picked) => void items.find(({ id }) => id === picked)?.run?.()}
        trigger={
          <StudioButton
            size="compact"
            title={t('stage.action.layout_menu_tooltip', '插入或保存预制件、清空画面或恢复默认排版')}
            data-hint-anchor="stage-layout-menu"
          >
            <Layers />
            {t('stage.action.layout_menu', '画面操作')}
            <ChevronDown />
          </StudioButton>
        }
      />
      {dialogs}
      {layoutDialog}
    </div>
  );
}
