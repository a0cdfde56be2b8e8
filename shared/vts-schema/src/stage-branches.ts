/** The ways out of an interaction node: the outputs of its stage, and the buttons that fire them. */
import type { PloqInteraction } from './ploq/interaction.ts';
import type { InteractionLayout } from './ploq/interaction-layout.ts';
import {
  type PloqCondition,
  type PloqVariableEffect,
  type StageOutput,
  StageOutputSchema,
} from './ploq/stage-behaviour.ts';
import {
  type StageEntity,
  StageEntitySchema,
  type StageTransform,
  type StageVisualConfig,
  StageVisualConfigSchema,
} from './ploq/stage.ts';
import { buttonSizeFromLayout } from './ploq/theme.ts';

let branchSeq = 0;

/** Creates an id from the time and a number, so that ids made within one millisecond differ. */
export function createStageBranchOutputId(): string {
  branchSeq += 1;
  return `out-${Date.now().toString(36)}-${branchSeq}`;
}

/** The layer above everything on the stage. Canvases don't count, since they are only frames. */
export function nextStageEntityZIndex(entities?: readonly Partial<StageEntity>[] | null): number {
  const layers = (entities ?? []).filter(({ type }) => type !== 'canvas').map(({ zIndex = 10 }) => zIndex);
  return Math.max(10, layers.reduce((highest, layer) => Math.max(highest, layer), 0) + 1);
}

/** Finds a layer on which the theme places a new button last. */
function lastButtonLayer(entities: readonly Partial<StageEntity>[] = []): number {
  const layers = entities.filter(({ layoutMode }) => layoutMode === 'layout').map(({ zIndex = 10 }) => zIndex);
  return layers.length > 0 ? Math.min(...layers) : nextStageEntityZIndex(entities);
}

export interface StageBranchRequest {
  outputId?: string | undefined;
  name?: string | undefined;
  requiredConditions?: PloqCondition[] | undefined;
  variableEffects?: PloqVariableEffect[] | undefined;
  anchorMode?: StageEntity['anchorMode'] | undefined;
  zIndex?: number | undefined;
  /** The entities already on the stage. They decide the layer of the new button, unless `zIndex` is given. */
  existingEntities?: readonly Partial<StageEntity>[] | undefined;
  styleInherit?: boolean | undefined;
  visual?: Partial<StageVisualConfig> | undefined;
  themeLayout?: InteractionLayout | undefined;
  transform?: Partial<StageTransform> | undefined;
}

/** Creates an exit and its button, without adding them to a stage. */
export function createStageBranch(request: StageBranchRequest = {}): { output: StageOutput; button: StageEntity } {
  const outputId = request.outputId ?? createStageBranchOutputId();
  const name = request.name || '分支';
  const output = StageOutputSchema.parse({
    id: outputId,
    name,
    requiredConditions: request.requiredConditions,
    variableEffects: request.variableEffects,
  });
  const button = StageEntitySchema.parse({
    id: `btn-${outputId}`,
    type: 'button',
    name,
    anchorMode: request.anchorMode ?? 'device',
    zIndex: request.zIndex ?? lastButtonLayer(request.existingEntities),
    layoutMode: 'layout',
    styleInherit: request.styleInherit ?? true,
    visual: StageVisualConfigSchema.parse({ text: name, ...request.visual }),
    transform: { x: 0, y: 0, rotation: 0, ...buttonSizeFromLayout(request.themeLayout), ...request.transform },
    triggerBinding: { mode: 'output', outputId },
  });
  return { output, button };
}

export interface UnifiedLogicalExit {
  id: string;
  name: string;
  sourceKind: 'stage_output';
  requiredConditions: PloqCondition[];
  variableEffects: PloqVariableEffect[];
  /** The handle on the node's card from which the exit's connections start. */
  handleId: string;
  rawOutputId: string;
  /** The entities that fire the exit. */
  boundEntityIds: string[];
}

/** Lists the exits of an interaction node in the stage's order, including exits that no entity fires. */
export function normalizeInteractionExits(
  interaction: Pick<PloqInteraction, 'stage'> | null | undefined,
): UnifiedLogicalExit[] {
  const outputs = listOf(interaction?.stage?.outputs);
  if (outputs.length === 0) return [];
  const bindings = bindEntitiesToOutputs(listOf(interaction?.stage?.entities));
  return outputs.map((output) => ({
    id: output.id,
    name: output.name ?? '未命名出口',
    sourceKind: 'stage_output',
    requiredConditions: output.requiredConditions ?? [],
    variableEffects: output.variableEffects ?? [],
    handleId: `option-${output.id}`,
    rawOutputId: output.id,
    boundEntityIds: [...(bindings.get(output.id) ?? [])],
  }));
}

/** Keeps only the objects of a list. The stage may not be validated yet, so its lists may be missing or damaged. */
function listOf<T extends object>(list: readonly T[] | undefined): readonly T[] {
  return Array.isArray(list) ? list.filter((item) => typeof item === 'object' && item !== null) : [];
}

function bindEntitiesToOutputs(entities: readonly StageEntity[]): Map<string, Set<string>> {
  const bindings = new Map<string, Set<string>>();
  const bind = (entity: StageEntity, outputId: string | undefined) => {
    if (!outputId) return;
    const bound = bindings.get(outputId);
    if (bound) bound.add(entity.id);
    else bindings.set(outputId, new Set([entity.id]));
  };
  for (const entity of entities) {
    if (entity.triggerBinding?.mode === 'output') bind(entity, entity.triggerBinding.outputId);
    for (const receiver of listOf(entity.receivers)) {
      // A receiver's own action runs only if its `actions` are empty.
      const actions = listOf(receiver.actions);
      for (const action of actions.length > 0 ? actions : [receiver]) {
        if (action.actionType === 'trigger_output') bind(entity, action.targetOutputId);
      }
    }
  }
  return bindings;
}
