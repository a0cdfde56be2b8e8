/**
 * Inserts a preset's stage into another stage. The parts get new ids. The author's signals and variables get new names
 * where theirs are taken.
 */
import { fixedSizeOf, resolveStageBaseDimensions } from '#core';
import {
  normalizeUniversalStageData,
  type RawRecord,
  salvageParse,
  type StageEntity,
  type StageReceiverActionItem,
  stageVariableScope,
  StageVisualConfigSchema,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import { mapMembers } from '../export/assetReferences.ts';
import { renewSignalIds, withOwnSignal } from './newStickers.ts';
import { collectSignalWiring, newNames } from './signals.ts';

type Contents = Pick<UniversalStageData, 'localVariables' | 'entities' | 'outputs'>;

/** Adds the stickers, outputs and variables of the source to a stage. The stage keeps its own device and background. */
export function appendStageDataContents(stage: UniversalStageData, source: unknown): UniversalStageData {
  const read = salvageParse(UniversalStageDataSchema, normalizeUniversalStageData(source));
  if (!read.success) throw new Error('预制件没有有效的画面编排数据');
  const added = cloneAndReidStageData(withOwnNames(read.data, stage), stage);
  const scale = resolveStageBaseDimensions(stage).baseH / resolveStageBaseDimensions(read.data).baseH;
  return {
    ...stage,
    localVariables: [...stage.localVariables, ...added.localVariables],
    entities: [...stage.entities, ...added.entities.map((entity) => withScaledLengths(entity, scale))],
    outputs: [...stage.outputs, ...added.outputs],
  };
}

/**
 * Renames the preset's own signals and variables that the stage has too: else a tap could trigger stickers of both. A
 * signal that the preset only sends is meant for the stage.
 */
function withOwnNames(preset: UniversalStageData, stage: UniversalStageData): UniversalStageData {
  const [own, wiring] = [collectSignalWiring(preset.entities), collectSignalWiring(stage.entities)];
  const followed = new Set(preset.entities.map(({ animated }) => animated?.listenMotionSignal.trim()));
  const ownSignals = [...own.senders.keys()].filter(
    (name) => (own.listeners.has(name) || followed.has(name)) && !/^(?:SYS|BOOT|ENDING):/.test(name),
  );
  const signals = newNames(ownSignals, [...wiring.senders.keys(), ...wiring.listeners.keys()]);
  const authored = preset.localVariables.filter(({ source }) => source !== 'extension');
  const variables = newNames(
    authored.map(({ name }) => name),
    stage.localVariables.map(({ name }) => name),
  );
  if (signals.size + variables.size === 0) return preset;
  const followName = (written: string, field: string, { sourceType, backgroundSourceType }: RawRecord) => {
    if (/^(?:signalName|listenSignal|listenMotionSignal)$/.test(field)) return signals.get(written.trim()) ?? written;
    if (!/^(?:variableName|compareVariable|backgroundVariableName)$/.test(field)) return written;
    // For a picture or video, a variable without a scope belongs to the story.
    const isMedia = [sourceType, backgroundSourceType].includes('variable');
    const { name, scope = isMedia ? 'global' : undefined } = stageVariableScope(written);
    const newName = scope === 'global' || sourceType === 'global_var' ? undefined : variables.get(name);
    return newName ? (scope ? `${scope}:${newName}` : newName) : written;
  };
  const follow = <T>(owner: T): T =>
    mapMembers(owner, (member, field) =>
      typeof member === 'string' ? followName(member, field, owner as RawRecord) : follow(member),
    );
  return {
    ...preset,
    localVariables: preset.localVariables.map((variable) =>
      authored.includes(variable) ? { ...variable, name: variables.get(variable.name) ?? variable.name } : variable,
    ),
    entities: follow(preset.entities),
    // Effects of outputs change only the story's variables, which keep their names.
    outputs: preset.outputs.map((output) => ({ ...follow(output), variableEffects: output.variableEffects })),
  };
}

const LENGTHS = [
  'fontSize',
  'padding',
  'borderRadius',
  'borderWidth',
  'shadowBlur',
  'shadowX',
  'shadowY',
  'hoverShadowBlur',
  'blur',
] as const;

/** Adapts font sizes and other lengths in pixels of the stage's frame. Positions and sizes are shares, so they stay. */
function withScaledLengths(entity: StageEntity, scale: number): StageEntity {
  const { visual, type, referenceRatio, transform } = entity;
  const isFixed = fixedSizeOf(transform) !== undefined;
  // In buttons of old works, lengths refer to a height of 1080 on every stage.
  const isOfOldWork = type === 'button' && referenceRatio !== undefined;
  if (scale === 1 || !visual.normalizeVisual || isFixed || isOfOldWork) return entity;
  const lengths = LENGTHS.flatMap((name) => {
    const length = visual[name];
    return length === undefined ? [] : [[name, Math.round(length * scale * 100) / 100]];
  });
  return { ...entity, visual: StageVisualConfigSchema.parse({ ...visual, ...Object.fromEntries(lengths) }) };
}

function cloneAndReidStageData({ localVariables, entities, outputs }: Contents, beside: Contents): Contents {
  const stamp = drawFreeStamp(beside);
  const idOf = (prefix: string, index: number) => `${prefix}-${stamp}-${index}`;
  const renamer = (items: readonly { id: string }[], prefix: string): Rename => {
    const ids = new Map(items.map(({ id }, index) => [id, idOf(prefix, index)]));
    return (id) => ids.get(id) ?? id;
  };
  const rename = { sticker: renamer(entities, 'ent'), output: renamer(outputs, 'out') };
  return {
    localVariables: localVariables.map((variable, index) => ({ ...variable, id: idOf('local', index) })),
    outputs: outputs.map((output, index) => ({ ...output, id: idOf('out', index) })),
    entities: entities.map((entity, index) =>
      withOwnSignal(rewire({ ...entity, id: idOf('ent', index) }, rename), entity.id),
    ),
  };
}

function drawFreeStamp({ localVariables, entities, outputs }: Contents): number {
  const ids = [...localVariables, ...entities, ...outputs].map(({ id }) => id ?? '');
  const taken = new Set(ids.map((id) => Number(id.split('-')[1])));
  let stamp = Date.now() + Math.floor(Math.random() * 1000);
  while (taken.has(stamp)) stamp += 1;
  return stamp;
}

/** Returns the new id of a copied part. Any other id stays as it is. */
type Rename = (id: string) => string;

function rewire(entity: StageEntity, rename: { sticker: Rename; output: Rename }): StageEntity {
  const { anchorCanvasId, freeAnchor, timelineTrackId, animated, triggerBinding } = entity;
  const signal = (name: string) =>
    name.replace(
      /^(\s*SYS:ENTITY_(?:CREATED|DESTROYED):)(\S+)/,
      (_, event: string, id: string) => event + rename.sticker(id),
    );
  const aimed = <Action extends StageReceiverActionItem>(action: Action): Action => ({
    ...action,
    targetOutputId: rename.output(action.targetOutputId),
    ...(action.motionSpec && { motionSpec: retarget(action.motionSpec, rename.sticker) }),
  });
  return {
    ...entity,
    ...(anchorCanvasId && { anchorCanvasId: rename.sticker(anchorCanvasId) }),
    ...(freeAnchor?.anchorCanvasId && {
      freeAnchor: { ...freeAnchor, anchorCanvasId: rename.sticker(freeAnchor.anchorCanvasId) },
    }),
    ...(timelineTrackId && { timelineTrackId: rename.sticker(timelineTrackId) }),
    ...(animated && {
      animated: { ...animated, listenMotionSignal: rename.sticker(animated.listenMotionSignal.trim()) },
    }),
    ...(triggerBinding.outputId && {
      triggerBinding: { ...triggerBinding, outputId: rename.output(triggerBinding.outputId) },
    }),
    emitters: renewSignalIds(entity.emitters, entity.id),
    receivers: renewSignalIds(entity.receivers, entity.id).map((receiver) => ({
      ...aimed(receiver),
      listenSignal: signal(receiver.listenSignal),
      actions: receiver.actions.map(aimed),
    })),
  };
}

type Motion = NonNullable<StageReceiverActionItem['motionSpec']>;

/** Updates the ids of the stickers that a motion moves. */
function retarget(motion: Motion, rename: Rename): Motion {
  const steps = motion.steps?.map((step) => ({ ...step, spec: { ...step.spec, target: rename(step.spec.target) } }));
  return { ...motion, target: rename(motion.target), ...(steps && { steps }) };
}
