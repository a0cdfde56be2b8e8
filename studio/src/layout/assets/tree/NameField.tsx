/*
 * Lets the author type a name and hands it over once. Enter and losing the focus submit the text,
 * Escape submits an empty name. Both keys then return the focus to the tree, so that it gets the
 * next key presses.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { isComposing } from '#studio/components/keyboard.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { endingOf, type FsTreeNode } from '../fsTree.ts';

interface NameFieldProps {
  /** Null for a new folder. */
  node: FsTreeNode | null;
  /** Called once. The name is empty if the author cancels. */
  onFinish: (name: string) => void;
}

export function NameField({ node, onFinish }: NameFieldProps) {
  const { t } = useLanguage();
  const field = useRef<HTMLInputElement>(null);
  // Moving the focus after Enter or Escape blurs the field, which calls `finish` again. Without
  // this flag, Escape would end up submitting the text.
  const isFinished = useRef(false);
  const name = node?.name ?? '';
  // Leaves the ending unselected: for 'photo.png' with the ending '.png', 9 - 4 selects 'photo'.
  const stemLength = name.length - (node ? endingOf(node).length : 0);
  useEffect(() => {
    field.current!.focus();
    field.current!.setSelectionRange(0, stemLength);
  }, [stemLength]);

  const finish = (typed: string) => {
    if (isFinished.current) return;
    isFinished.current = true;
    onFinish(typed.trim());
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // Keeps typed keys from triggering the tree's own shortcuts.
    event.stopPropagation();
    // During composition, Enter belongs to the input method.
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    finish(event.key === 'Enter' ? event.currentTarget.value : '');
    event.currentTarget.closest<HTMLElement>('[role="tree"]')?.focus();
  };
  return (
    <input
      ref={field}
      className="studio-input"
      aria-label={
        node
          ? t('left_sidebar.resources.new_name', '新名称')
          : t('left_sidebar.resources.folder_name_label', '文件夹名称')
      }
      defaultValue={name}
      spellCheck={false}
      onKeyDown={onKeyDown}
      onBlur={(event) => finish(event.target.value)}
      onContextMenu={(event) => event.stopPropagation()}
    />
  );
}
