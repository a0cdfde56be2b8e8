/*
 * Joins the file draft, the text editor, the Markdown view and the status line into one panel.
 * Typed text goes into the draft through `setContent`, and the copy button, the rendered Markdown
 * and the statistics read it from there. The editor takes the text just when it is mounted; while
 * the draft is loading it is removed, and a new one then starts with the fresh content. Cursor and
 * remembered scroll position are held in the panel, so they outlive the editor.
 */
import { Check, Copy, FileCode } from 'lucide-react';
import { use, useMemo, useRef, useState } from 'react';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { CODE_LANG_BY_EXT, fileNameOf, getFileExtension } from '#studio/state/files/assetKinds.ts';
import type { TextFileState } from '#studio/state/saving/TextFileDraft.ts';
import {
  BarButton,
  LocateButton,
  type ProjectFileProps,
  RefreshButton,
  TooLarge,
  ViewerBar,
  ViewerFailure,
  ViewerLoading,
} from '../viewerParts.tsx';
import { CodeEditor, type CursorPosition, type EditorPlace } from './CodeEditor.tsx';
import { loadCodeEngine } from './engine.ts';
import { RenderedMarkdown } from './RenderedMarkdown.tsx';
import { SaveStatusIndicator } from './SaveStatusIndicator.tsx';
import { useDebouncedFileSave } from './useDebouncedFileSave.ts';

type ViewMode = 'edit' | 'split' | 'preview';

/** Edits a text file of the project in place. */
export function CodeEditorPanel(file: ProjectFileProps) {
  const { t, lang } = useLanguage();
  // `use` suspends the panel until the engine is loaded, so it needs a `Suspense` boundary above
  // it, which both `Viewer` and the animation preview have. It also relies on getting the same
  // promise again on later renders, or it would keep suspending.
  const engine = use(loadCodeEngine(lang));
  const draft = useDebouncedFileSave(file);
  const [viewMode, setViewMode] = useState<ViewMode>('edit');
  const [cursor, setCursor] = useState<CursorPosition>({ line: 1, col: 1, selected: 0 });
  // `CodeEditor` writes this on clean-up and reads it on mount. The path stored with it keeps the
  // place of one file from being applied to another.
  const lastPlace = useRef<EditorPlace | null>(null);
  const { copiedKey, copyText } = useCopyFeedback();
  const { content, encoding, loadError } = draft;
  // Compares with the exact name, so an encoding that couldn't be determined is view-only as well.
  // The save status is then left out too.
  const isReadOnly = encoding !== 'UTF-8';
  const name = fileNameOf(file.relativePath);
  const extension = getFileExtension(name);
  const language = CODE_LANG_BY_EXT.get(extension) ?? 'plaintext';
  // `viewMode` survives a change to a file in another language. Forcing 'edit' there matters, as
  // the mode buttons appear for Markdown alone: with 'preview' still in force, the editor would be
  // hidden with no way back.
  const mode = language === 'markdown' ? viewMode : 'edit';

  // The returns from here on must stay below the hooks. Loading is tested before the error, so a
  // retry shows progress as soon as the draft reports it.
  if (draft.loading) return <ViewerLoading>{t('left_sidebar.resources.loading', '读取中…')}</ViewerLoading>;
  if (loadError !== null) {
    if (draft.isTooLarge) return <TooLarge {...file} message={loadError} />;
    const title = t('viewport.preview.read_failed', '「{name}」读取失败', { name });
    return <ViewerFailure title={title} detail={loadError} onRetry={draft.reloadFromDisk} />;
  }
  return (
    // With `tabIndex`, a click anywhere in the viewer puts the focus into it, so undo and redo change the text.
    <div className="viewer" tabIndex={-1}>
      <ViewerBar
        icon={<FileCode />}
        relativePath={file.relativePath}
        badge={extension === 'vue' ? 'VUE' : language.toUpperCase()}
        facts={draft.isDirty && <i className="viewer-dirty" title={t('viewport.preview.unsaved', '未保存')} />}
      >
        {language === 'markdown' && <ViewModes value={viewMode} onChange={setViewMode} />}
        <BarButton title={t('common.copy_all', '复制全文')} onClick={() => copyText(content, 'all')}>
          {copiedKey ? <Check /> : <Copy />}
          {copiedKey ? t('common.copied', '已复制') : t('common.copy', '复制')}
        </BarButton>
        <RefreshButton title={t('common.reload_from_disk', '重新从磁盘加载')} onClick={draft.reloadFromDisk} />
        <LocateButton {...file} />
      </ViewerBar>
      {isReadOnly && (
        <p className="viewer-warning" role="status">
          {t('viewport.preview.not_utf8', '此文件不是 UTF-8 编码。在这里保存会损坏它，因此只能查看。')}
        </p>
      )}
      <div className="flex min-h-0 flex-1">
        <CodeEditor
          key={file.relativePath}
          relativePath={file.relativePath}
          {...{ engine, language, lastPlace }}
          text={content}
          readOnly={isReadOnly}
          hidden={mode === 'preview'}
          onChange={draft.setContent}
          onCursor={setCursor}
          onSave={draft.saveNow}
          // Saves at once, since the next click may rename or move the file.
          onLeave={draft.flush}
        />
        {mode !== 'edit' && <RenderedMarkdown {...file} content={content} />}
      </div>
      <footer className="viewer-status">
        <Statistics {...{ content, encoding, cursor }} />
        {!isReadOnly && <SaveStatusIndicator {...draft} />}
      </footer>
    </div>
  );
}

function ViewModes(choice: { value: ViewMode; onChange: (mode: ViewMode) => void }) {
  const { t } = useLanguage();
  // `as const` keeps the values as the literals of `ViewMode` and doesn't widen them to `string`.
  const options = [
    { value: 'edit', label: t('common.edit', '编辑'), description: t('viewport.preview.edit_mode', '源码编辑') },
    {
      value: 'split',
      label: t('viewport.preview.split', '分栏'),
      description: t('viewport.preview.split_mode', '左右分栏'),
    },
    {
      value: 'preview',
      label: t('viewport.preview.preview', '预览'),
      description: t('viewport.preview.preview_mode', '效果预览'),
    },
  ] as const;
  return <SegmentedControl options={options} {...choice} />;
}

/**
 * Counts line feeds plus one, by searching and not by splitting, so no array of lines is built for
 * a long text. An empty text has 1 line, "a\nb" has 2 and "a\nb\n" has 3. CRLF counts once,
 * through its line feed.
 */
function countLines(text: string): number {
  let lines = 1;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) lines++;
  return lines;
}

interface StatisticsProps extends Pick<TextFileState, 'content' | 'encoding'> {
  cursor: CursorPosition;
}

function Statistics({ content, encoding, cursor: { line, col, selected } }: StatisticsProps) {
  const { t } = useLanguage();
  // Each cursor movement renders this component, so the count is kept until the text itself
  // changes.
  const lines = useMemo(() => countLines(content), [content]);
  const position = [
    t('viewport.preview.pos_line', '行 {line}', { line }),
    t('viewport.preview.pos_col', '列 {col}', { col }),
  ].join(', ');
  const selection = t('viewport.preview.selected_chars', '已选 {count} 字符', { count: selected });
  // The selection is mentioned just when it isn't empty. The character count is a string length in
  // UTF-16 units, so 😀 counts as 2.
  const facts = [
    selected > 0 ? `${position} (${selection})` : position,
    t('viewport.preview.stats_lines', '{count} 行', { count: lines }),
    t('viewport.preview.stats_chars', '{count} 字符', { count: content.length }),
    encoding ?? t('viewport.preview.unknown_encoding', '未知编码'),
  ];
  return <span className="truncate">{facts.join(' · ')}</span>;
}
