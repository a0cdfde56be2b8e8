/*
 * Asks for the group name that one or more nodes should get. The typed text stays in the dialog
 * until the button or Enter confirms it. The trimmed text then decides: a name is applied, and an
 * empty field either clears the groups or, for nodes of different groups, just cancels. Picking an
 * existing name only fills in the field.
 */
import { useState } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';

interface GroupNameBatchDialogProps {
  targetCount: number;
  /** The groups that the nodes are in now, each once; '' stands for nodes without a group. */
  groupNames: readonly string[];
  /**
   * Each name has to occur once, since it is also the React key of its button.
   */
  existingGroupNames: readonly string[];
  onApply: (groupName: string) => void;
  /** Takes the nodes out of their groups. */
  onClear: () => void;
  onCancel: () => void;
}

export function GroupNameBatchDialog({
  targetCount,
  groupNames,
  existingGroupNames,
  onApply,
  onClear,
  onCancel,
}: GroupNameBatchDialogProps) {
  const { t } = useLanguage();
  // Nodes without a group count as a value of their own, so `['', 'A']` is mixed although it holds
  // a single real name.
  const isMixed = groupNames.length > 1;
  // Read only when the dialog mounts, so later changes of `groupNames` do not overwrite what is
  // being typed. `['A']` starts with "A"; `['']` and an empty list start with an empty field.
  const [text, setText] = useState(isMixed ? '' : (groupNames[0] ?? ''));
  // " A " is applied as "A" and also marks the button "A" as pressed, while a field with only
  // spaces counts as empty.
  const name = text.trim();
  // For nodes of different groups the field starts empty, and leaving it empty keeps their groups.
  const submit = () => (name ? onApply(name) : isMixed ? onCancel() : onClear());
  const title =
    targetCount > 1
      ? t('canvas.group_name.title_batch', '批量设置分组 ({count} 个节点)', { count: targetCount })
      : t('canvas.group_name.title_single', '设置节点分组');
  // The button that clears the groups appears only if at least one of the nodes has a real group
  // name.
  return (
    <DialogWindow
      title={title}
      width={340}
      height="fit-content"
      onClose={onCancel}
      footer={
        <>
          {groupNames.some(Boolean) && (
            <StudioButton className="mr-auto" onClick={onClear}>
              {t('canvas.group_name.clear_btn', '移出分组')}
            </StudioButton>
          )}
          <StudioButton onClick={onCancel}>{t('common.cancel', '取消')}</StudioButton>
          <StudioButton variant="primary" onClick={submit}>
            {t('common.confirm', '确认')}
          </StudioButton>
        </>
      }
    >
      <p className="hv-note">
        {t('canvas.group_name.hint', '设置相同分组名称的节点，在星路图中将自动聚合为入口代表场景 展示，进出连线归一。')}
      </p>
      <input
        autoFocus
        className="studio-input mt-3 w-full"
        placeholder={
          isMixed
            ? t('canvas.group_name.several', '多个分组')
            : t('canvas.group_name.placeholder', '输入分组名称，如：密室搜证')
        }
        value={text}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          // While an input method is composing, Enter picks the suggested characters and must not
          // close the dialog.
          if (event.key === 'Enter' && !isComposing(event)) submit();
        }}
      />
      {existingGroupNames.length > 0 && (
        <>
          <p className="hv-note mt-3">{t('canvas.group_name.quick_pick', '当前章节已有分组（点击填入）：')}</p>
          <div className="mt-2 flex flex-wrap gap-1">
            {existingGroupNames.map((existing) => (
              <StudioButton
                key={existing}
                size="compact"
                variant={existing === name ? 'primary' : 'secondary'}
                aria-pressed={existing === name}
                onClick={() => setText(existing)}
              >
                {existing}
              </StudioButton>
            ))}
          </div>
        </>
      )}
    </DialogWindow>
  );
}
