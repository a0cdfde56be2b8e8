/*
 * Shows one branch of a stage as a card that can be folded, with its text, a line on its stickers
 * and connection, and the panel for its conditions and effects. The branch arrives as props, and a
 * rename, move or removal leaves through the callbacks, so the card changes no document data on
 * its own. Local state holds just three flags: folded, asking about removal, and editing events.
 * Removal takes two steps, as the header's button merely opens a question and the button in that
 * question calls onRemove.
 */
import { ArrowDown, ArrowUp, type LucideIcon } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { UnifiedLogicalExit } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { OptionEvents } from '../conditions/optionEvents.ts';
import { OptionEventsPanel } from '../conditions/OptionEventsPanel.tsx';
import type { BranchTargets } from '../conditions/targets.ts';

export interface StageOutputBranchRowProps {
  exit: UnifiedLogicalExit;
  /**
   * Counted from zero and shown plus one, so index 0 with the name 离开 gives the title "1. 离开".
   */
  index: number;
  targets: BranchTargets;
  /**
   * Handed on to OptionEventsPanel untouched, like targets; the card itself calls nothing on it.
   */
  events: OptionEvents;
  /** Whether a connection of the story starts from this exit. */
  connected: boolean;
  /**
   * Passed to OptionEventsPanel as its additional actions, so it belongs to the conditions and
   * effects and not to the card's header.
   */
  commercialControl?: ReactNode;
  /**
   * Gets the text that the debounced field commits, which need not be each letter typed.
   */
  onRename: (name: string) => void;
  onOpenStageEditor: () => void;
  /** Absent where the branch can't move that way. */
  onMoveUp?: (() => void) | undefined;
  onMoveDown?: (() => void) | undefined;
  /**
   * Called by the button inside the question and not by the header's remove button, so the caller
   * need not ask again.
   */
  onRemove: () => void;
}

/** The card of one branch: its text, its conditions and effects, and whether the story goes on from it. */
export function StageOutputBranchRow({
  exit,
  index,
  targets,
  events,
  connected,
  commercialControl,
  onRename,
  onOpenStageEditor,
  onMoveUp,
  onMoveDown,
  onRemove,
}: StageOutputBranchRowProps) {
  const { t } = useLanguage();
  const [isCollapsed, setCollapsed] = useState(false);
  // Cancelling resets it, but deleting doesn't: the question stays open if the owner keeps the
  // branch after onRemove.
  const [isConfirming, setConfirming] = useState(false);
  const [isEditingEvents, setEditingEvents] = useState(false);
  // With an empty boundEntityIds the state line warns that no sticker is bound, independently of
  // its second warning about the missing connection.
  const { id, name, boundEntityIds, requiredConditions, variableEffects } = exit;
  const askToRemove = () => {
    // The confirmation is inside the card, so the card must be open.
    setCollapsed(false);
    setConfirming(true);
  };
  // The move buttons come as a pair once one direction is open. The first of three branches gets
  // only onMoveDown, so both show and the upper one is disabled; a lone branch gets neither
  // callback and shows no buttons.
  return (
    <UnityComponent
      appearance="card"
      title={`${index + 1}. ${name}`}
      help={t(
        'inspector.component_help.stage',
        '在视图编辑中布置贴片与交互。\n逻辑出口连接后续蓝图节点；下方可快速编辑出口文案、条件和效果。\n选项文本改名会单向同步给跟随中的文字贴片；自定义过的贴片文案不回写选项。',
      )}
      collapsed={isCollapsed}
      onToggleCollapsed={setCollapsed}
      headerActions={
        (onMoveUp || onMoveDown) && (
          <>
            <MoveButton
              icon={ArrowUp}
              label={t('inspector.interaction.move_branch_up', '上移分支（提高优先级）')}
              onClick={onMoveUp}
            />
            <MoveButton
              icon={ArrowDown}
              label={t('inspector.interaction.move_branch_down', '下移分支（降低优先级）')}
              onClick={onMoveDown}
            />
          </>
        )
      }
      onRemove={askToRemove}
      removeTitle={t('inspector.interaction.remove_stage_output_title', '删除分支')}
    >
      {isConfirming && (
        <div className="branch-removal" role="alert">
          <span>{t('inspector.interaction.branch_delete_warn', '删除分支将移除其按钮贴片并断开蓝图连线')}</span>
          <StudioButton size="compact" onClick={() => setConfirming(false)}>
            {t('common.cancel', '取消')}
          </StudioButton>
          <StudioButton
            size="compact"
            variant="danger"
            title={t('inspector.interaction.branch_delete_confirm_title', '确认删除分支')}
            onClick={onRemove}
          >
            {t('common.delete', '删除')}
          </StudioButton>
        </div>
      )}
      <PropertyRow label={t('inspector.interaction.option_text_label', '选项文本')}>
        <DebouncedTextField
          id={`stage-output-name-${id}`}
          value={name}
          onCommit={onRename}
          ariaLabel={t('inspector.interaction.stage_output_name_placeholder', '画面出口名称')}
          placeholder={t('inspector.interaction.stage_output_name_placeholder', '画面出口名称')}
        />
      </PropertyRow>
      <p className="branch-state">
        <span data-warns={boundEntityIds.length === 0}>
          {boundEntityIds.length > 0
            ? t('inspector.interaction.bound_stickers_count', '关联贴片 {n}', { n: boundEntityIds.length })
            : t('inspector.interaction.no_bound_sticker', '未绑定贴片')}
        </span>
        <span data-warns={!connected}>
          {connected
            ? t('inspector.interaction.blueprint_connected', ' · 已连接蓝图')
            : t('inspector.interaction.blueprint_disconnected', ' · 未连接蓝图')}
        </span>
      </p>
      <OptionEventsPanel
        optionId={id}
        isExpanded={isEditingEvents}
        onToggleExpanded={() => setEditingEvents(!isEditingEvents)}
        conditions={requiredConditions}
        effects={variableEffects}
        targets={targets}
        events={events}
        additionalActions={commercialControl}
        onOpenStageEditor={onOpenStageEditor}
      />
    </UnityComponent>
  );
}

interface MoveButtonProps {
  icon: LucideIcon;
  label: string;
  /**
   * Required although it may be undefined, so a caller can't forget to say whether the move is
   * possible.
   */
  onClick: (() => void) | undefined;
}

/**
 * A missing callback disables the button instead of hiding it, so its neighbour keeps its place
 * when the branch reaches an end of the list.
 */
function MoveButton({ icon: Icon, label, onClick }: MoveButtonProps) {
  return (
    <IconButton label={label} disabled={!onClick} onClick={onClick}>
      <Icon />
    </IconButton>
  );
}
