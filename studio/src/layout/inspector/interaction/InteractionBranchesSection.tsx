/*
 * Shows the exits of an interaction as rows and passes each edit on to the mutations it was given.
 * The rows are derived from the stage and hold no list of their own, so an added, moved or removed
 * branch appears once a new stage comes in as a prop. Changes to the conditions and effects of an
 * exit take the same way, because their handlers are built on the same update function.
 */
import { Plus } from 'lucide-react';
import { type ReactNode, useMemo, useRef } from 'react';
import { flushSync } from 'react-dom';
import { normalizeInteractionExits, type UniversalStageData } from '#schema';
import { InspectorGroupHeader } from '#studio/components/inspector/UnityComponent.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { createOptionEventMutations } from '../conditions/optionEvents.ts';
import type { BranchTargets } from '../conditions/targets.ts';
import type { InteractionNodeMutations } from './mutations.ts';
import { StageOutputBranchRow } from './StageOutputBranchRow.tsx';

export interface InteractionBranchesSectionProps {
  stage: UniversalStageData | undefined;
  /** The exits from which a connection of the story starts. */
  connectedExitIds: ReadonlySet<string>;
  targets: BranchTargets;
  mutations: InteractionNodeMutations;
  /** The unlock rule of an exit. */
  renderCommercial?: (exitId: string) => ReactNode;
  onOpenStageEditor: (exitId: string) => void;
}

/** The branches of an interaction, in the order in which they are tried when the viewer doesn't choose. */
export function InteractionBranchesSection({
  stage,
  connectedExitIds,
  targets,
  mutations,
  renderCommercial,
  onOpenStageEditor,
}: InteractionBranchesSectionProps) {
  const { t } = useLanguage();
  // Recomputed only when the stage is another object, so a stage changed in place would leave the
  // old rows standing.
  const exits = useMemo(() => normalizeInteractionExits({ stage }), [stage]);
  const { handleAddBranch, handleUpdateStageOutput, handleMoveStageOutput, handleRemoveStageOutput } = mutations;
  const events = createOptionEventMutations(stage?.outputs ?? [], targets.variableOptions, handleUpdateStageOutput);
  const list = useRef<HTMLDivElement>(null);
  const addBranch = () => {
    // React has to render the new row before the next line runs. Without the flush, the last child
    // could still be the previous branch, and the list would scroll to that one.
    flushSync(handleAddBranch);
    list.current?.lastElementChild?.scrollIntoView({ block: 'nearest' });
  };
  // Renames of one exit share a coalesceKey made of its id, so they can be told from renames of
  // another. The first row gets no handler for moving up and the last none for moving down: of
  // three rows, index 0 can only go down and index 2 only up.
  return (
    <>
      <InspectorGroupHeader
        title={t('inspector.interaction.branch_list_title', '分支路径列表 ({n})', { n: exits.length })}
        help={t(
          'inspector.interaction.branch_list_help',
          '分支 = 按钮贴片 + 画面出口。这里管理分支的增删与逻辑（文案、准入条件、变量效果）；贴片的视觉与位置在「进入画面排版」中编辑。分支顺序就是自动选择优先级：从上到下，第一个条件满足的分支胜出。',
        )}
        actions={
          <StudioButton size="compact" onClick={addBranch}>
            <Plus />
            {t('inspector.interaction.add_branch', '添加分支')}
          </StudioButton>
        }
      />
      <div ref={list} className="branch-list">
        {exits.length === 0 && (
          <p className="prop-note">
            {t('inspector.interaction.empty_branches', '暂无分支，点击右上角「添加分支」创建按钮贴片与画面出口。')}
          </p>
        )}
        {exits.map((exit, index) => (
          <StageOutputBranchRow
            key={exit.handleId}
            exit={exit}
            index={index}
            targets={targets}
            events={events}
            connected={connectedExitIds.has(exit.id)}
            commercialControl={renderCommercial?.(exit.id)}
            onRename={(name) => handleUpdateStageOutput(exit.id, () => ({ name }), { coalesceKey: `${exit.id}/name` })}
            onOpenStageEditor={() => onOpenStageEditor(exit.id)}
            onMoveUp={index > 0 ? () => handleMoveStageOutput(exit.id, 'up') : undefined}
            onMoveDown={index < exits.length - 1 ? () => handleMoveStageOutput(exit.id, 'down') : undefined}
            onRemove={() => handleRemoveStageOutput(exit.id)}
          />
        ))}
      </div>
    </>
  );
}
