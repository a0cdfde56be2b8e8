/** Moves the options of older interaction nodes onto the node's stage, as outputs and the stickers that fire them. */
import { type InteractionLayout, readInteractionLayout, resolveInteractionLayout } from '../ploq/interaction-layout.ts';
import {
  type AdvancedBranchCanvas,
  type AdvancedButtonEntity,
  type AdvancedEntity,
  type AdvancedPloqOption,
  AdvancedPloqOptionSchema,
  type PloqOption,
  type StandardPloqOption,
  StandardPloqOptionSchema,
} from '../ploq/legacy-options.ts';
import {
  type StageAnchorMode,
  type StageEntity,
  StageEntitySchema,
  type StageVisualConfig,
  UniversalStageDataSchema,
} from '../ploq/stage.ts';
import {
  buttonSizeFromLayout,
  buttonVisualFromOptionLayout,
  createAdvancedButtonStyleFromLayout,
} from '../ploq/theme.ts';
import { createStageBranch } from '../stage-branches.ts';
import { type DropReport, formatSchemaIssues, isPlainObject, salvageParse } from './schemaSalvage.ts';

type RawRecord = Record<string, unknown>;

/** An interaction node, parsed or still raw data. */
interface LegacyNode {
  options?: unknown;
  stage?: unknown;
  videoAssetId?: unknown;
}

const isAdvanced = (option: unknown) => isPlainObject(option) && option.type === 'advanced';
/**
 * Covers whatever isn't advanced, even null or a string, so that such members also leave the
 * node's option list when the standard options are moved.
 */
const isStandard = (option: unknown) => !isAdvanced(option);

/** Parses stored options. Damaged parts are left out, and so are options that can't be repaired. */
export function readLegacyOptions(options: unknown, onDrop?: DropReport): PloqOption[] {
  if (!Array.isArray(options)) return [];
  return options.flatMap((option: unknown, position) => {
    const path = `options.${position}`;
    const reading = readLegacyOption(option);
    if (!reading.success) {
      // A failed option is reported as a whole under its own position. Drops inside a readable
      // option get that position as a prefix instead, for example `options.0.advanced.entities.0`.
      onDrop?.({ path, code: reading.issues[0]?.code ?? 'custom', reason: formatSchemaIssues(reading) });
      return [];
    }
    for (const drop of reading.drops) onDrop?.({ ...drop, path: `${path}.${drop.path}` });
    return [reading.data];
  });
}

/**
 * Heals conditions and effects before parsing, so the schema sees the current names and whole
 * numbers. A value that isn't an object is parsed all the same, since the failed reading supplies
 * the issues for the report.
 */
function readLegacyOption(raw: unknown) {
  const option = isPlainObject(raw) ? healConsequences(raw) : raw;
  if (isAdvanced(option)) return salvageParse(AdvancedPloqOptionSchema, option);
  if (!isPlainObject(option)) return salvageParse(StandardPloqOptionSchema, option);
  // A missing text becomes an empty one instead of costing the option.
  // `migrateLegacyStandardOptions` later gives it a default name.
  const text = typeof option.text === 'string' ? option.text : '';
  return salvageParse(StandardPloqOptionSchema, { ...option, type: 'standard', text });
}

/** Updates conditions and effects: copies `variableKey` to a missing `variableName`, and rounds effects' numbers. */
export function healConsequences<Owner extends RawRecord>(owner: Owner): Owner {
  const named = healList(owner, 'requiredConditions', nameVariable);
  return healList(named, 'variableEffects', (effect) => wholeValue(nameVariable(effect)));
}

function healList<Owner extends RawRecord>(owner: Owner, name: string, heal: (item: RawRecord) => RawRecord): Owner {
  const list = owner[name];
  if (!Array.isArray(list)) return owner;
  // Members that aren't objects stay in their places, so the positions in later reports still fit
  // the stored list.
  const healed = list.map((item: unknown) => (isPlainObject(item) ? heal(item) : item));
  // The healers return an untouched item itself, so comparing identities shows whether a copy is
  // needed.
  return healed.every((item, position) => item === list[position]) ? owner : { ...owner, [name]: healed };
}

function nameVariable(item: RawRecord): RawRecord {
  // A `variableName` that is already there wins. The old key isn't removed from the copy.
  const isOld = item.variableName === undefined && item.variableKey !== undefined;
  return isOld ? { ...item, variableName: item.variableKey } : item;
}

function wholeValue(effect: RawRecord): RawRecord {
  const { value } = effect;
  // Halves go up: 2.5 becomes 3 and -1.5 becomes -1.
  return typeof value === 'number' && !Number.isInteger(value) ? { ...effect, value: Math.round(value) } : effect;
}

/** Moves the node's advanced options onto its stage. Returns the same object if it has none. */
export function normalizeLegacyAdvancedInteraction<Node extends LegacyNode>(node: Node): Node {
  return moveOntoStage<Node, AdvancedPloqOption>(node, isAdvanced, (option, stage) => {
    const canvas = option.advanced;
    // Negative ratios become 0. The same value goes to a new stage and to each piece of this
    // canvas.
    const referenceRatio = Math.max(canvas.bgNaturalRatio, 0);
    const anchorMode = anchorOf(canvas, node.videoAssetId);
    // Only a node without a stage takes its canvas settings from an option, and the first one
    // moved decides. Later canvases add their exit and pieces without changing the stage's
    // settings.
    stage.base ??= UniversalStageDataSchema.parse({
      canvasMode: canvas.canvasMode,
      devicePresetId: canvas.devicePresetId,
      orientation: canvas.orientation,
      bgNaturalRatio: referenceRatio,
    });
    stage.outputs.push({
      id: option.id,
      name: option.text || '高级分支',
      requiredConditions: option.requiredConditions,
      variableEffects: option.variableEffects,
    });
    for (const piece of canvas.entities) {
      const isTaken = stage.entityIds.has(piece.entityId);
      // Ids must be unique on the stage, but one canvas may repeat those of another. A piece keeps
      // its id while that is free. Otherwise the option's id is worked in, so a second `p` from
      // option `x` becomes `legacy-advanced:x:p`.
      const id = isTaken ? freeId(stage, `legacy-advanced:${option.id}:${piece.entityId}`) : piece.entityId;
      addEntity(stage, migrateEntity(piece, id, option.id, option.text, referenceRatio, anchorMode));
    }
  });
}

/** Moves the node's standard options onto its stage. Returns the same object if it has none. */
export function migrateLegacyStandardOptions<Node extends LegacyNode>(node: Node, themeLayout?: unknown): Node {
  let theme: InteractionLayout | undefined;
  return moveOntoStage<Node, StandardPloqOption>(node, isStandard, (option, stage) => {
    // Read when the first option is moved and then shared by the rest. A node without standard
    // options never gets this far.
    theme ??= readInteractionLayout(themeLayout);
    const name = option.text || '选项';
    // An option that inherits the layout passes no visual and leaves its look to the theme, while
    // its size is written into the transform in both cases.
    const { output, button } = createStageBranch({
      outputId: option.id,
      name,
      requiredConditions: option.requiredConditions,
      variableEffects: option.variableEffects,
      styleInherit: option.inheritLayout,
      visual: option.inheritLayout ? undefined : buttonVisualFromOptionLayout(theme, option, name),
      transform: buttonSizeFromLayout(resolveInteractionLayout(theme, option)),
    });
    stage.base ??= UniversalStageDataSchema.parse({});
    stage.outputs.push(output);
    // The branch's button id may be in use on the stage already, in which case it gets a number.
    // The output's id stays that of the option, because that is how a moved option is recognised.
    addEntity(stage, { ...button, id: freeId(stage, button.id) });
  });
}

/**
 * What the two moves share while they work through the options. `entityIds` has to match
 * `entities`, so stickers are added through `addEntity`.
 */
interface StageInWork {
  /** The stage that gets the lists below. Undefined while the node has no stage. */
  base: object | undefined;
  entities: unknown[];
  outputs: unknown[];
  entityIds: Set<unknown>;
}

/**
 * The frame of both moves: picks the options of one kind, lets `move` put each of them on the
 * stage, and takes that kind out of the list. Options of the other kind stay for the other move.
 */
function moveOntoStage<Node extends LegacyNode, Option extends PloqOption>(
  node: Node,
  isMoved: (option: unknown) => boolean,
  move: (option: Option, stage: StageInWork) => void,
): Node {
  const options: unknown[] = Array.isArray(node.options) ? node.options : [];
  // Returning the node itself keeps its identity, and no stage is created for it.
  if (!options.some(isMoved)) return node;

  const base = isPlainObject(node.stage) ? node.stage : undefined;
  // Copies, because `move` pushes onto these lists and the caller's stage must not grow with them.
  const entities: unknown[] = Array.isArray(base?.entities) ? [...base.entities] : [];
  const outputs: unknown[] = Array.isArray(base?.outputs) ? [...base.outputs] : [];
  const stage: StageInWork = { base, entities, outputs, entityIds: idsOf(entities) };
  const outputIds = idsOf(outputs);
  // The second reading gets no callback. Its positions would count the filtered list and not match
  // the stored one.
  for (const option of readLegacyOptions(options.filter(isMoved)) as Option[]) {
    // An output with this id means that the option was moved earlier.
    if (outputIds.has(option.id)) continue;
    // Recorded at once, so a second option with the same id is skipped and the first one wins.
    outputIds.add(option.id);
    move(option, stage);
  }
  // Options of the moved kind leave the list even if they were unreadable or moved before. The
  // stage is written only if there was one or an option has created one.
  return {
    ...node,
    options: options.filter((option) => !isMoved(option)),
    ...(stage.base && { stage: { ...stage.base, entities, outputs } }),
  };
}

const idsOf = (records: unknown[]) => new Set(records.filter(isPlainObject).map(({ id }) => id));

/**
 * Updates the list and the set of ids together. Pushing directly onto the list would let `freeId`
 * hand out the same id twice.
 */
function addEntity(stage: StageInWork, entity: StageEntity): void {
  stage.entityIds.add(entity.id);
  stage.entities.push(entity);
}

function freeId({ entityIds }: StageInWork, wanted: string): string {
  let id = wanted;
  // Tries the wanted id first and then counts up: `btn-a`, `btn-a:1`, `btn-a:2`.
  for (let n = 1; entityIds.has(id); n++) id = `${wanted}:${n}`;
  return id;
}

/** Chooses whether a canvas's pieces follow its background or the device. Over a picture they follow the device. */
function anchorOf(canvas: AdvancedBranchCanvas, nodeVideoAssetId: unknown): StageAnchorMode {
  // Must come before the checks below, or the node's video or a known ratio would tie the pieces
  // to the background although a picture covers it.
  if (canvas.bgType === 'image' && canvas.bgImageAssetId) return 'device';
  // One of these signs is enough. A ratio of 2 gives `reference` even without a video, and with
  // none of them the device is the anchor.
  const hasReference =
    canvas.bgType === 'video' ||
    canvas.bgVideoAssetId !== '' ||
    (typeof nodeVideoAssetId === 'string' && nodeVideoAssetId !== '') ||
    canvas.bgNaturalRatio > 0 ||
    canvas.coordinateMode === 'image';
  return hasReference ? 'reference' : 'device';
}

/** Converts one piece of an advanced option's canvas into a stage entity. */
function migrateEntity(
  piece: AdvancedEntity,
  id: string,
  outputId: string,
  text: string,
  referenceRatio: number,
  anchorMode: StageAnchorMode,
): StageEntity {
  const { x, y, w, h, rotation } = piece;
  // An option without text gives its pieces the default name, but the button itself keeps its
  // empty text. Each piece fires the option's exit, so several pieces may share one.
  return StageEntitySchema.parse({
    id,
    type: piece.type,
    name: text || '高级分支',
    anchorMode,
    referenceRatio,
    transform: { x, y, w, h, rotation, lockAspectRatio: true },
    visual:
      piece.type === 'button'
        ? buttonVisual(piece, text)
        : {
            backgroundType: 'image',
            backgroundColor: 'transparent',
            backgroundAssetId: piece.assetId,
            imageFit: 'contain',
            borderRadius: 0,
            clickSoundAssetId: piece.optionClickSound,
            normalizeVisual: true,
          },
    triggerBinding: { mode: 'output', outputId },
  });
}

/**
 * Folds the old show switches into the values themselves: a hidden border gets width 0 and no
 * image, a hidden shadow no colour and zero sizes. The hover shadow is copied whatever the shadow
 * switch says, while the hover border colour follows the border switch.
 */
function buttonVisual(piece: AdvancedButtonEntity, text: string): Partial<StageVisualConfig> {
  const border = piece.optionShowBorder;
  const shadow = piece.optionShowShadow;
  return {
    text,
    fontSize: piece.optionFontSize,
    fontColor: piece.optionTextColor,
    fontWeight: 'medium',
    textAlign: piece.optionTextAlign,
    padding: piece.optionPadding,
    lineClamp: piece.optionLineClamp,
    backgroundType: !piece.optionShowBackground ? 'none' : piece.optionBackgroundImage ? 'image' : 'color',
    backgroundColor: piece.optionBackgroundColor,
    backgroundAssetId: piece.optionBackgroundImage,
    backgroundFit: piece.optionBgFit,
    borderRadius: piece.optionRadius,
    borderWidth: border ? piece.optionBorderWidth : 0,
    borderColor: piece.optionBorderColor,
    borderAssetId: border ? piece.optionBorderImage : '',
    borderSlice: piece.optionBorderSlice,
    shadowColor: shadow ? piece.optionShadowColor : '',
    shadowBlur: shadow ? piece.optionShadowBlur : 0,
    shadowX: shadow ? piece.optionShadowOffsetX : 0,
    shadowY: shadow ? piece.optionShadowOffsetY : 0,
    hoverBorderColor: border ? piece.optionHoverBorderColor : '',
    hoverShadowColor: piece.optionHoverShadowColor,
    hoverShadowBlur: piece.optionHoverShadowBlur,
    clickSoundAssetId: piece.optionClickSound,
    normalizeVisual: true,
  };
}

/** Creates a button piece in a layout's style. */
export function createAdvancedButtonEntity(entityId: string, layout: InteractionLayout): AdvancedButtonEntity {
  const place = { x: 0, y: 0, w: 0.16, h: 0.06, rotation: 0, lockAspectRatio: true };
  // The style is spread last, so a member it shares with `place` would win.
  return { type: 'button', entityId, ...place, ...createAdvancedButtonStyleFromLayout(layout) };
}
