/** The edits of an interaction that change more than one value: its branches, and music and effects of its own. */
import { type PloqTheme, type StageOutput, type UniversalStageData, UniversalStageDataSchema } from '#schema';
import {
  changeBranch,
  type MoveDirection,
  moveBranch,
  removeBranch,
  withNewBranch,
} from '#studio/state/edits/branches.ts';
import { isScene } from '#studio/state/edits/connections.ts';
import type { DocumentEditMeta } from '#studio/state/document/commitDocumentEdit.ts';
import type { UpdateNode } from '../nodeUpdate.ts';

const SILENCE = { audioAssetId: '', loop: true, volume: 100 };

/** Makes the edit an undo step of its own. Quick clicks are thus undone one by one, unlike typed letters. */
const ownStep = (description?: string): DocumentEditMeta => ({
  ...(description && { description }),
  coalesceKey: undefined,
});

export type ChangeOutput = (output: StageOutput) => Partial<StageOutput> | null;

export function createInteractionNodeMutations(onUpdateNode: UpdateNode, theme: Partial<PloqTheme> | undefined) {
  /** Edits the node's latest stage, since the agent may be editing it too. */
  const editStage = (edit: (stage: UniversalStageData) => UniversalStageData | null, meta: DocumentEditMeta) =>
    onUpdateNode((node) => {
      const stage = isScene(node) ? null : edit(node.stage ?? UniversalStageDataSchema.parse({}));
      return stage && { stage };
    }, meta);
  return {
    handleAddBranch: () => editStage((stage) => withNewBranch(stage, theme?.layout), ownStep('添加分支')),
    handleUpdateStageOutput: (outputId: string, change: ChangeOutput, meta?: DocumentEditMeta) =>
      editStage(
        (stage) => {
          const output = stage.outputs.find(({ id }) => id === outputId);
          const fields = output && change(output);
          return fields ? changeBranch(stage, outputId, fields) : null;
        },
        { ...ownStep(), ...meta },
      ),
    handleMoveStageOutput: (outputId: string, direction: MoveDirection) =>
      editStage((stage) => moveBranch(stage, outputId, direction), ownStep('调整分支顺序')),
    handleRemoveStageOutput: (outputId: string) =>
      editStage((stage) => removeBranch(stage, outputId), ownStep('删除分支')),
    handleAddBgm: () => onUpdateNode({ inheritThemeBgm: false, bgm: theme?.bgm ?? SILENCE }, ownStep()),
    handleRemoveBgm: () => onUpdateNode({ inheritThemeBgm: true, bgm: SILENCE }, ownStep()),
    handleAddFx: () => onUpdateNode({ inheritThemeFx: false, fx: theme?.fx ?? {} }, ownStep()),
    handleRemoveFx: () => onUpdateNode({ inheritThemeFx: true, fx: undefined }, ownStep()),
  };
}

export type InteractionNodeMutations = ReturnType<typeof createInteractionNodeMutations>;
