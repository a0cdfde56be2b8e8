/** Converts a stored interaction node of any version. Legacy options become outputs and stickers on its stage. */
import type { StageEntity } from '../ploq/stage.ts';
import {
  healConsequences,
  migrateLegacyStandardOptions,
  normalizeLegacyAdvancedInteraction,
  readLegacyOptions,
} from './legacyOptions.ts';
import { type DropReport, isPlainObject } from './schemaSalvage.ts';
import { normalizeUniversalStageData } from './stageNormalizer.ts';

type RawRecord = Record<string, unknown>;

/** Never throws. Damaged parts of legacy options are left out and reported to `onDrop`. */
export function normalizeInteractionNode(raw: unknown, themeLayout?: unknown, onDrop?: DropReport): RawRecord {
  if (!isPlainObject(raw)) return {};
  // Reading the options here, before anything is moved, reports damage under the positions of the
  // stored list. The two steps below read them again without a callback, so nothing is reported
  // twice.
  const options = readLegacyOptions(raw.options, onDrop);
  // Both steps push onto the same lists, so advanced exits come before standard ones until
  // `inOptionOrder` sorts them. The rest pattern also yields a new object, which is why the
  // assignments below don't touch `raw`.
  const { hasStageAtmosphere: _retired, ...node } = migrateLegacyStandardOptions(
    normalizeLegacyAdvancedInteraction<RawRecord>({ ...raw, options }),
    themeLayout,
  );

  node.unitId ??= '1';
  // An empty title falls through to the default name, but an empty label is kept, because `??=`
  // replaces only null and undefined.
  node.label ??= node.title || '未命名选择支';
  // Has to follow the label, whose final value it copies.
  node.slugline ??= node.label;
  node.number ??= '1';
  if (typeof node.number === 'number') node.number = String(node.number);
  node.choicePrompt ??= '';
  if (node.canvasPosition === undefined && isPosition(node.position)) {
    node.canvasPosition = { ...node.position };
    delete node.position;
  }
  node.inheritTheme = true;
  node.layout = {};
  node.options = [];
  if (typeof node.timeoutSeconds !== 'number') node.timeoutSeconds = -1;
  if (typeof node.videoVolume !== 'number') node.videoVolume = 100;
  // Takes the options read at the start, as `node.options` has just been emptied. On a later run
  // that list is empty, so the exits stay in their stored order.
  if (isPlainObject(node.stage)) node.stage = normalizeNodeStage(node.stage, options);
  if (isPlainObject(node.pluginStages)) {
    const stages = Object.entries(node.pluginStages).filter(([, stage]) => isPlainObject(stage));
    node.pluginStages = Object.fromEntries(stages.map(([id, stage]) => [id, normalizeUniversalStageData(stage)]));
  }
  return node;
}

function isPosition(value: unknown): value is { x: number; y: number } {
  return isPlainObject(value) && typeof value.x === 'number' && typeof value.y === 'number';
}

function normalizeNodeStage(raw: RawRecord, options: readonly { id: string }[]): RawRecord {
  const stage = { ...normalizeUniversalStageData(raw) };
  const outputs = (stage.outputs as unknown[]).map((output) =>
    isPlainObject(output) ? healConsequences(output) : output,
  );
  return {
    ...stage,
    entities: healStageLayoutEntities(stage.entities as StageEntity[]),
    outputs: inOptionOrder(outputs, options),
  };
}

/** Sorts the exits like the options they were made from, unless the author has added exits on the stage. */
function inOptionOrder(outputs: unknown[], options: readonly { id: string }[]): unknown[] {
  const positions = new Map<unknown, number>(options.map(({ id }, position) => [id, position]));
  const positionOf = (output: unknown) => (isPlainObject(output) ? positions.get(output.id) : undefined);
  // One exit without an option is enough to keep the whole order. With options Y, X and outputs Z,
  // X, Y nothing moves, while outputs X, Y alone become Y, X.
  if (outputs.some((output) => positionOf(output) === undefined)) return outputs;
  return outputs.toSorted((a, b) => positionOf(a)! - positionOf(b)!);
}

/** Anchors theme-placed stickers to the device. `freeAnchor` keeps the old anchor for free placement. */
function healStageLayoutEntities(entities: readonly StageEntity[]): readonly StageEntity[] {
  // A healed sticker has the device anchor and neither of the other two members, so it no longer
  // matches. This keeps a second run from overwriting `freeAnchor` with the device anchor.
  const needsHealing = ({ layoutMode, anchorMode, anchorCanvasId, referenceRatio }: StageEntity) =>
    layoutMode === 'layout' &&
    (anchorMode !== 'device' || anchorCanvasId !== undefined || referenceRatio !== undefined);
  if (!entities.some(needsHealing)) return entities;
  return entities.map((entity) => {
    if (!needsHealing(entity)) return entity;
    const { anchorMode, anchorCanvasId, referenceRatio, ...rest } = entity;
    const freeAnchor = {
      anchorMode,
      ...(anchorCanvasId !== undefined && { anchorCanvasId }),
      ...(referenceRatio !== undefined && { referenceRatio }),
    };
    // `anchorCanvasId` and `referenceRatio` are gone from `rest`, so they survive only inside
    // `freeAnchor`.
    return { ...rest, anchorMode: 'device', freeAnchor };
  });
}
