/*
 * Shows the bar above the picture: the active tool and file name, undo and redo, closing, and the
 * ways to save. It holds no state of its own; it reads the editor's state through selectors and
 * hands each click to a command on the editor or the session. Commands that change the history or
 * export a PSD take the editor, while closing and saving take the whole session.
 */
import { ChevronDown, Copy, Image, Redo2, Save, Undo2, X } from 'lucide-react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { canStep, stepHistory } from '../core/commands.ts';
import { canOverwrite } from '../core/render.ts';
import { overwriteImage, safeClose, saveAsNewAsset } from '../core/session.ts';
import { hasUnsavedChanges, isLocked } from '../core/state.ts';
import { handleExportPsd } from '../psd/exporting.ts';
import { useEditorState, useSession, useTexts } from './context.ts';
import { useTab } from './tabs.ts';

export function EditorToolbar() {
  const session = useSession();
  const { editor } = session;
  const { relativePath } = editor.file;
  const t = useTexts('imageNode.editorToolbar');
  const { label, Icon } = useTab(useEditorState((state) => state.activeTab));
  const isUnsaved = useEditorState(hasUnsavedChanges);
  // Baking and locking are asked separately because they block different buttons: locking disables
  // both save buttons, but closing is blocked only while baking. Undo and redo depend on canStep
  // alone.
  const isBaking = useEditorState((state) => state.isBaking);
  const locked = useEditorState(isLocked);
  // Stays undefined when nothing is baking, so `wait ?? …` falls through to the button's usual
  // hint.
  const wait = isBaking ? t('processingWait', '处理中，请稍候') : undefined;
  const closeHint = isUnsaved ? t('closeUnsavedWarning', '关闭（会提示未保存改动）') : t('closeEsc', '关闭 (Esc)');
  const iconButton = { variant: 'ghost', size: 'compact', className: 'is-icon' } as const;

  // The separator belongs to this group, so that the menu doesn't begin with a line when
  // overwriting isn't possible and only the PSD export is left.
  const overwrite = [
    { id: 'save', label: t('overwriteCurrentNode', '覆盖当前图片'), icon: <Save /> },
    { id: 'sep', separator: true },
  ];
  // The undo and redo buttons call useEditorState inside the JSX. They must therefore be rendered
  // every time, since a condition around them would change the order of hooks. In the menu, every
  // id other than "save" leads to the PSD export, so a further entry needs its own branch in
  // `onPick`.
  return (
    <header className="viewer-bar">
      <Icon />
      <strong>{label}</strong>
      <span className="min-w-0 truncate text-faint" title={relativePath}>
        {fileNameOf(relativePath)}
      </span>
      {isUnsaved && <span className="image-badge bg-warn/15 text-warn">{t('unsaved', '未保存')}</span>}
      <div className="viewer-actions">
        <StudioButton
          {...iconButton}
          aria-label={t('undo', '撤销')}
          title={t('undoShortcut', '撤销 (Ctrl/Cmd+Z)')}
          disabled={!useEditorState((state) => canStep(state, 'undo'))}
          onClick={() => stepHistory(editor, 'undo')}
        >
          <Undo2 />
        </StudioButton>
        <StudioButton
          {...iconButton}
          aria-label={t('redo', '重做')}
          title={t('redoShortcut', '重做 (Ctrl/Cmd+Shift+Z)')}
          disabled={!useEditorState((state) => canStep(state, 'redo'))}
          onClick={() => stepHistory(editor, 'redo')}
        >
          <Redo2 />
        </StudioButton>
        <StudioButton
          {...iconButton}
          aria-label={t('closeEditor', '关闭编辑器')}
          title={wait ?? closeHint}
          disabled={isBaking}
          onClick={() => safeClose(session)}
        >
          <X />
        </StudioButton>
        <span className="ml-1 flex gap-px">
          <StudioButton
            variant="primary"
            size="compact"
            className="rounded-r-none"
            aria-label={isBaking ? t('creatingNewNode', '正在保存为新素材') : t('createNewNode', '另存为新素材')}
            title={wait ?? t('saveAsNewImage', '保存为新图像')}
            disabled={locked}
            onClick={() => saveAsNewAsset(session)}
          >
            <Copy />
            {isBaking ? t('processing', '处理中...') : t('saveCopy', '保存副本')}
          </StudioButton>
          <DropdownMenu
            align="end"
            ariaLabel={t('saveOptions', '保存选项')}
            trigger={
              <IconButton
                variant="primary"
                className="rounded-l-none"
                label={t('openSaveOptions', '打开保存选项')}
                disabled={locked}
              >
                <ChevronDown />
              </IconButton>
            }
            items={[
              ...(canOverwrite(editor) ? overwrite : []),
              { id: 'psd', label: t('exportPsd', '导出为 PSD（保留图层）'), icon: <Image /> },
            ]}
            onPick={(id) => void (id === 'save' ? overwriteImage(session) : handleExportPsd(editor))}
          />
        </span>
      </div>
    </header>
  );
}
