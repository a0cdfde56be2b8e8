/*
 * Shows the work's title as a button, which a click covers with a text field, and the save state
 * beside it. The editor holds only whether the field is open. The field holds the draft itself,
 * and hands it to onCommit when it loses the focus. The save state comes from its own hook,
 * independent of the renaming.
 */
import clsx from 'clsx';
import { FileText, Pencil } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { useSaveStatus } from '#studio/state/saving/saveStatus.ts';

export interface ProjectTitleEditorProps {
  /** May be empty. */
  value: string;
  /** Gets the text as typed. */
  onCommit: (title: string) => void;
}

/** The work's title, which the author can rename, and whether the work is saved. */
export function ProjectTitleEditor({ value, onCommit }: ProjectTitleEditorProps) {
  const { t } = useLanguage();
  const [isEditing, setIsEditing] = useState(false);
  // A title of nothing but spaces counts as untitled. The field starts with this shown text as
  // well, so an untitled work opens with the placeholder name selected. It isn't committed unless
  // something is typed.
  const title = value.trim() || t('topbar.untitled_project', '未命名作品');
  return (
    <div className={clsx('relative flex items-center', isEditing ? 'min-w-64' : 'min-w-0')}>
      {/* The title keeps its place under the field, so that the field is at least as wide. */}
      <div className={clsx('flex min-w-0 items-center gap-1', isEditing && 'invisible')}>
        <button
          type="button"
          className="project-title"
          title={t('topbar.rename_project_hint', '点击可重命名作品')}
          onClick={() => setIsEditing(true)}
        >
          <FileText aria-hidden />
          <Pencil aria-hidden />
          <span>{title}</span>
        </button>
        <SaveState />
      </div>
      {isEditing && <TitleField title={title} onCommit={onCommit} onEnd={() => setIsEditing(false)} />}
    </div>
  );
}

interface TitleFieldProps extends Pick<ProjectTitleEditorProps, 'onCommit'> {
  title: string;
  onEnd: () => void;
}

/**
 * Mounted anew for each edit, so no draft is left over from the last one.
 */
function TitleField({ title, onCommit, onEnd }: TitleFieldProps) {
  const { t } = useLanguage();
  /** Null until something is typed. Without a draft nothing is committed, so a rename from elsewhere isn't undone. */
  const [draft, setDraft] = useState<string | null>(null);

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // While an input method is composing, Enter and Escape belong to it. Without this check,
    // confirming a candidate would end the renaming.
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    // Enter only takes the focus away and leaves the commit to onBlur, so a title isn't committed
    // twice. Escape ends the edit without a commit of its own.
    if (event.key === 'Enter') event.currentTarget.blur();
    else onEnd();
  };
  return (
    <input
      autoFocus
      className="studio-input absolute inset-y-0 left-0 z-1 h-control-sm! w-full"
      aria-label={t('topbar.rename_project', '重命名作品')}
      placeholder={t('topbar.untitled_project', '未命名作品')}
      value={draft ?? title}
      onFocus={(event) => event.target.select()}
      onChange={(event) => setDraft(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => {
        onEnd();
        // Any typed draft is passed on as it is, even an empty one or one equal to the old title,
        // since only null means untouched.
        if (draft !== null) onCommit(draft);
      }}
    />
  );
}

/**
 * Pending and failed saves are buttons, and both call retry. Any status other than "pending",
 * "error" and "saving" is shown as saved, so a new status needs a branch of its own here. The dot
 * takes the status as its class name.
 */
function SaveState() {
  const { t } = useLanguage();
  const { status, errorMessage: reason, retry } = useSaveStatus();
  const dot = <i className={clsx('save-dot', status)} />;
  if (status === 'pending') {
    return (
      <button
        type="button"
        className="save-state"
        title={t('topbar.save_now_hint', '自动保存排队中，点击立即保存')}
        onClick={() => void retry()}
      >
        {dot}
        {t('topbar.save_pending', '待保存')}
      </button>
    );
  }
  if (status === 'error') {
    // Without a reason the tooltip repeats the label, so it never shows an empty one.
    const label = t('statusbar.save_error_retry', '保存失败 (点击重试)');
    return (
      <button
        type="button"
        className="save-state text-err!"
        title={reason ? t('statusbar.save_error_tip', '自动保存失败: {reason}', { reason }) : label}
        onClick={() => void retry()}
      >
        {dot}
        {label}
      </button>
    );
  }
  const isSaving = status === 'saving';
  const saving = t('statusbar.saving', '正在保存...');
  return (
    <span className="save-state" title={isSaving ? saving : t('topbar.saved_tip', '本地实时自动保存')}>
      {dot}
      {isSaving ? saving : t('topbar.saved_label', '已保存')}
    </span>
  );
}
