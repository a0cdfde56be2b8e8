/** Repairs stage data of older versions or the agent before it is parsed. Never throws or changes its input. */
import { DEFAULT_STAGE_POLYGON_POINTS, FlowGlowConfigSchema } from '../ploq/stage-animation.ts';
import {
  StageSignalEmitterSchema,
  StageSignalReceiverSchema,
  StageSystemActionTypeSchema,
  StageTriggerBindingSchema,
} from '../ploq/stage-behaviour.ts';
import {
  StageDataBindingSchema,
  StageEntitySchema,
  StageNumericInputSchema,
  StageProgressConfigSchema,
  StageSystemTextKeySchema,
  StageTransformSchema,
  StageVideoConfigSchema,
  UniversalStageDataSchema,
  type StageProgressConfig,
  type StageVideoConfig,
} from '../ploq/stage.ts';
import { healBootEntity } from './bootEntities.ts';

/** An object whose members aren't checked yet. */
export type RawRecord = Record<string, unknown>;

/** Whether a value is an object. Lists count too, with positions as keys. */
export function isRawRecord(value: unknown): value is RawRecord {
  // The check for null is needed because `typeof null` is 'object' as well.
  return typeof value === 'object' && value !== null;
}

/** The values that a field allows, and the one that replaces any other. */
interface Vocabulary<T extends string = string> {
  /**
   * Typed as unknown so that `has` accepts any raw value without a cast.
   */
  values: ReadonlySet<unknown>;
  fallback: T;
}

/**
 * The part of a Zod enum with a default that `vocabulary` reads: `unwrap` leads to the enum with
 * its options, and `def` holds the default value.
 */
interface EnumField<T extends string> {
  unwrap(): { options: readonly T[] };
  def: { defaultValue: T };
}

/** Reads a field's allowed values from its schema, so that no valid value is ever replaced. */
const vocabulary = <T extends string>(field: EnumField<T>): Vocabulary<T> => ({
  values: new Set(field.unwrap().options),
  fallback: field.def.defaultValue,
});

/**
 * A missing value isn't in the set either, so it gets the fallback too. Use `healPresent` where
 * absence must be preserved.
 */
const known = <T extends string>({ values, fallback }: Vocabulary<T>, value: unknown): T =>
  values.has(value) ? (value as T) : fallback;

/** Replaces unknown values of the named members. Missing and empty ones are left to the schema. */
function healPresent(record: RawRecord, vocabularies: readonly (readonly [string, Vocabulary])[]): void {
  for (const [key, { values, fallback }] of vocabularies) {
    // Writes into the record itself, so callers must pass their own copy and not the raw input.
    // Null, 0 and '' are skipped like undefined.
    if (record[key] && !values.has(record[key])) record[key] = fallback;
  }
}

const isFiniteNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
const textOr = (value: unknown, fallback: string): string => (typeof value === 'string' ? value : fallback);
const flagOr = (value: unknown, fallback: boolean): boolean => (typeof value === 'boolean' ? value : fallback);
const numberOr = (value: unknown, fallback: number): number => (isFiniteNumber(value) ? value : fallback);
/**
 * Limits any number to the range, so Infinity with a range of 0 to 1 gives 1, whereas `numberOr`
 * would replace it. Values of other types aren't converted: the text '1' gives the fallback.
 */
const clampedOr = (value: unknown, min: number, max: number, fallback: number): number =>
  typeof value === 'number' ? Math.min(Math.max(value, min), max) : fallback;

const stageFields = UniversalStageDataSchema.shape;
const CANVAS_MODE = vocabulary(stageFields.canvasMode);
/**
 * Orientation and device type have only a set and no fallback, because an unknown value is removed
 * from the stage and not replaced.
 */
const ORIENTATIONS: ReadonlySet<unknown> = new Set(stageFields.orientation.unwrap().options);
const DEVICE_TYPES: ReadonlySet<unknown> = new Set(stageFields.deviceType.unwrap().options);

/**
 * The entry point for a whole stage. It works on a shallow copy: members it doesn't know, such as
 * `devicePresetId`, pass through, and lists that need no healing are still shared with the input.
 * Only a value that isn't an object gives undefined; an empty object becomes a stage with empty
 * lists.
 */
export function normalizeUniversalStageData(raw: unknown): RawRecord | undefined {
  if (!isRawRecord(raw)) return undefined;
  const stage: RawRecord = { ...raw, version: 1 };
  // Each entry yields one entity in the same position. An entry that isn't an object becomes an
  // empty record, so the count stays the same.
  stage.entities = Array.isArray(raw.entities) ? raw.entities.map(normalizeStageEntity) : [];
  if (!Array.isArray(raw.outputs)) stage.outputs = [];
  if (!Array.isArray(raw.localVariables)) stage.localVariables = [];
  stage.canvasMode = known(CANVAS_MODE, raw.canvasMode);
  // Deletes from the copy only. A falsy orientation or device type isn't touched and goes to the
  // schema as stored.
  if (raw.orientation && !ORIENTATIONS.has(raw.orientation)) delete stage.orientation;
  if (raw.deviceType && !DEVICE_TYPES.has(raw.deviceType)) delete stage.deviceType;
  return stage;
}

const ALLOWED_ENTITY_TYPES = vocabulary(StageEntitySchema.shape.type);
const ALLOWED_ANCHOR_MODES = vocabulary(StageEntitySchema.shape.anchorMode);
const ALLOWED_DEFAULT_VISIBILITY = vocabulary(StageEntitySchema.shape.defaultVisibility);

/**
 * Heals one entity by passing each part to its own normalizer. Transform, visual and trigger are
 * set in every case, while the other parts are mostly healed only if present, so that an absent
 * one stays absent.
 */
export function normalizeStageEntity(raw: unknown): RawRecord {
  if (!isRawRecord(raw)) return {};
  // Loading-screen entities are handled first, while the values are still as stored and no
  // fallback has been put in. The spread makes a new object, because the assignments below would
  // otherwise write to whatever `healBootEntity` returned.
  const entity: RawRecord = { ...healBootEntity(raw) };
  // The healed type decides below which configs must exist, so it has to be known before them.
  const type = known(ALLOWED_ENTITY_TYPES, entity.type);
  entity.type = type;
  entity.anchorMode = known(ALLOWED_ANCHOR_MODES, entity.anchorMode);
  healPresent(entity, [['defaultVisibility', ALLOWED_DEFAULT_VISIBILITY]]);
  entity.transform = normalizeTransform(entity.transform);
  entity.visual = normalizeVisual(entity.visual);
  // Null counts as present here and becomes a full default config. Without a stored config, only
  // an entity of type 'progress' gets one; the next line does the same for 'video'.
  if (entity.progress !== undefined || type === 'progress') entity.progress = normalizeStageProgress(entity.progress);
  if (entity.video !== undefined || type === 'video') entity.video = normalizeStageVideo(entity.video);
  if (isRawRecord(entity.timeWindow)) {
    const { from, to } = entity.timeWindow;
    // The start can't be negative, while the end falls back to -1 and isn't limited. For example,
    // from -4 to 'end' becomes from 0 to -1. Other members of the window are dropped.
    entity.timeWindow = { from: Math.max(numberOr(from, 0), 0), to: numberOr(to, -1) };
  }
  if (isRawRecord(entity.dataBinding)) entity.dataBinding = normalizeDataBinding(entity.dataBinding);
  entity.triggerBinding = normalizeTriggerBinding(entity.triggerBinding);
  if (Array.isArray(entity.emitters)) entity.emitters = entity.emitters.map(normalizeEmitter);
  if (Array.isArray(entity.receivers)) entity.receivers = entity.receivers.map(normalizeReceiver);
  // Runs even without a stored config, so that a polygon gets its default points. On entities of
  // other types a stored polygon config is left as it is.
  if (type === 'polygon') entity.polygonConfig = normalizePolygonConfig(entity.polygonConfig);
  return entity;
}

/** Keeps the valid members as they are stored and removes the others. */
export function normalizeTransform(raw: unknown): RawRecord {
  // Lists need their own check, since `isRawRecord` accepts them.
  if (!isRawRecord(raw) || Array.isArray(raw)) return StageTransformSchema.parse({});
  // The schema only judges here. Its parsed result is ignored and the raw object returned, so a
  // valid transform keeps its identity and isn't filled with defaults.
  const issues = StageTransformSchema.safeParse(raw).error?.issues;
  if (!issues) return raw;
  // Only the first step of each path counts, so a fault deep inside a member removes the whole
  // member. From `{ x: null, y: 0.1, fixedSize: { width: '9' } }` only `y` remains.
  const unreadable = new Set(issues.map((issue) => issue.path[0]));
  return Object.fromEntries(Object.entries(raw).filter(([key]) => !unreadable.has(key)));
}

/** The look of an entity without any `visual`. Its text is white, unlike the schema's default colour. */
const MISSING_VISUAL = {
  text: '',
  fontSize: 14,
  fontColor: '#ffffff',
  fontWeight: 'normal',
  textAlign: 'center',
  backgroundType: 'none',
  backgroundColor: '#1e293b',
  gradientColorEnd: '#0f172a',
  gradientAngle: 90,
  backgroundAssetId: '',
  imageFit: 'contain',
  borderRadius: 4,
  borderWidth: 0,
  borderColor: '#38bdf8',
  glowColor: '',
  opacity: 1,
  blur: 0,
  normalizeVisual: true,
};

/**
 * Returns a new object in both cases, so a caller may change it without affecting the shared
 * default look. Old member names are translated before the numbers are healed, and the old members
 * themselves stay in the result.
 */
export function normalizeVisual(raw: unknown): RawRecord {
  if (!isRawRecord(raw)) return { ...MISSING_VISUAL };
  const visual: RawRecord = { ...raw };
  if (visual.backgroundSourceType !== undefined) {
    // Any source but 'variable' becomes 'asset', though only if one was stored; an absent source
    // stays absent.
    visual.backgroundSourceType = visual.backgroundSourceType === 'variable' ? 'variable' : 'asset';
  }
  if (visual.backgroundVariableName !== undefined) {
    visual.backgroundVariableName = textOr(visual.backgroundVariableName, '');
  }
  // Early works called the text colour `color` and the picture `mediaAssetPath`.
  if (visual.color && !visual.fontColor) visual.fontColor = visual.color;
  if (visual.mediaAssetPath && !visual.backgroundAssetId) {
    visual.backgroundAssetId = visual.mediaAssetPath;
    // An old picture also changes the type 'none', because the picture would otherwise be stored
    // with a type that shows no background. Another type that was chosen is kept.
    if (!visual.backgroundType || visual.backgroundType === 'none') visual.backgroundType = 'image';
  }
  // Has to follow the step for the picture: a visual with both a picture and a colour already has
  // the type 'image' by now. Unlike a picture, a colour doesn't override a stored 'none'.
  if (visual.backgroundColor && !visual.backgroundType) visual.backgroundType = 'color';
  // From here on, finite numbers are kept without limits, so a font size of 100 stays, and text
  // such as '18' gives the fallback.
  visual.fontSize = numberOr(visual.fontSize, 14);
  visual.opacity = numberOr(visual.opacity, 1);
  visual.borderRadius = numberOr(visual.borderRadius, 0);
  visual.borderWidth = numberOr(visual.borderWidth, 0);
  visual.blur = numberOr(visual.blur, 0);
  visual.gradientAngle = numberOr(visual.gradientAngle, 90);
  // Only a stored false turns this off; a missing value or 0 becomes true.
  visual.normalizeVisual = visual.normalizeVisual !== false;
  if (isRawRecord(visual.nineSlice)) {
    // Each side is healed by itself, so `{ top: 3 }` keeps its 3 and gets 12 for the other sides.
    const { top, right, bottom, left } = visual.nineSlice;
    visual.nineSlice = {
      top: numberOr(top, 12),
      right: numberOr(right, 12),
      bottom: numberOr(bottom, 12),
      left: numberOr(left, 12),
    };
  }
  return visual;
}

const PROGRESS_DIRECTION = vocabulary(StageProgressConfigSchema.shape.direction);
const NUMERIC_SOURCE = vocabulary(StageNumericInputSchema.shape.sourceType);

/**
 * Builds the config from scratch, so unknown members don't survive. Each value is made readable
 * before `parse`, which would throw on a wrong one.
 */
function normalizeStageProgress(raw: unknown): StageProgressConfig {
  const progress = isRawRecord(raw) ? raw : {};
  return StageProgressConfigSchema.parse({
    input: numericInput(progress.input, 0),
    fullValue: numericInput(progress.fullValue, 100),
    reverse: progress.reverse === true,
    direction: known(PROGRESS_DIRECTION, progress.direction),
    fillColor: textOr(progress.fillColor, ''),
    fillAssetId: textOr(progress.fillAssetId, ''),
  });
}

/**
 * The fallback depends on the caller: 0 for the input and 100 for the full value, so an empty
 * progress config reads as 0 of 100. The variable name is kept even if the source is a fixed
 * value.
 */
function numericInput(raw: unknown, fallback: number) {
  const input = isRawRecord(raw) ? raw : {};
  return {
    sourceType: known(NUMERIC_SOURCE, input.sourceType),
    value: numberOr(input.value, fallback),
    variableName: textOr(input.variableName, ''),
  };
}

const VIDEO_SOURCE = vocabulary(StageVideoConfigSchema.shape.sourceType);
const VIDEO_FIT = vocabulary(StageVideoConfigSchema.shape.fit);

/**
 * Accepts anything, null included, and rebuilds the config like the one for progress. The flags
 * are on unless a real boolean says otherwise, so the text 'false' still gives true.
 */
function normalizeStageVideo(raw: unknown): StageVideoConfig {
  const video = isRawRecord(raw) ? raw : {};
  return StageVideoConfigSchema.parse({
    sourceType: known(VIDEO_SOURCE, video.sourceType),
    assetId: textOr(video.assetId, ''),
    variableName: textOr(video.variableName, ''),
    posterAssetId: textOr(video.posterAssetId, ''),
    fit: known(VIDEO_FIT, video.fit),
    muted: flagOr(video.muted, true),
    loop: flagOr(video.loop, true),
    autoplay: flagOr(video.autoplay, true),
  });
}

const TEXT_SOURCE = vocabulary(StageDataBindingSchema.shape.sourceType);
const SYSTEM_TEXT_KEYS: ReadonlySet<unknown> = new Set(StageSystemTextKeySchema.options);

/**
 * Rebuilds the binding from its known members. An unknown system text key has no fallback and is
 * left out: spreading the false result of `has` adds nothing.
 */
function normalizeDataBinding(raw: RawRecord): RawRecord {
  return {
    sourceType: known(TEXT_SOURCE, raw.sourceType),
    ...(SYSTEM_TEXT_KEYS.has(raw.systemTextKey) && { systemTextKey: raw.systemTextKey }),
    variableName: textOr(raw.variableName, ''),
    prefixText: textOr(raw.prefixText, ''),
    suffixText: textOr(raw.suffixText, ''),
  };
}

const TRIGGER_MODE = vocabulary(StageTriggerBindingSchema.shape.mode);
const ALLOWED_SYSTEM_ACTIONS: ReadonlySet<unknown> = new Set(StageSystemActionTypeSchema.options);

/**
 * Keeps the rule that the mode 'system' comes with a known action. The mode is healed first, so
 * the checks below work on a valid one.
 */
export function normalizeTriggerBinding(raw: unknown): RawRecord {
  if (!isRawRecord(raw)) return { mode: 'none' };
  const binding: RawRecord = { ...raw, mode: known(TRIGGER_MODE, raw.mode) };
  // A known action ends the work in every mode, so `{ mode: 'none', systemAction: 'retry' }` keeps
  // both members.
  if (ALLOWED_SYSTEM_ACTIONS.has(binding.systemAction)) return binding;
  if (binding.mode === 'system') {
    // Without a known action there is nothing for the system to do, so `{ mode: 'system',
    // systemAction: 'exit' }` becomes `{ mode: 'none' }`.
    binding.mode = 'none';
    delete binding.systemAction;
  } else if (binding.systemAction) {
    // In other modes only the action goes; an output trigger keeps its mode and its `outputId`.
    delete binding.systemAction;
  }
  return binding;
}

/** Events that no longer exist. They aren't replaced here, so that loading removes their emitters with a warning. */
const LEGACY_EMITTER_EVENTS = ['pinch_stream', 'rotate_stream', 'variable_match', 'time_reach'];
const emitterEvents = vocabulary(StageSignalEmitterSchema.shape.event);
/**
 * Widens the accepted values but keeps the fallback of the schema, so 'rotate_stream' passes and
 * 'swipe' becomes 'click'.
 */
const ALLOWED_EMITTER_EVENTS = {
  ...emitterEvents,
  values: new Set([...emitterEvents.values, ...LEGACY_EMITTER_EVENTS]),
};

/**
 * Replaces only the event and keeps all other members as stored, without adding a missing
 * `signalName`.
 */
export function normalizeEmitter(raw: unknown): RawRecord {
  if (!isRawRecord(raw)) return { event: 'click', signalName: '' };
  return { ...raw, event: known(ALLOWED_EMITTER_EVENTS, raw.event) };
}

const receiverFields = StageSignalReceiverSchema.shape;
const ALLOWED_LISTEN_SOURCE_TYPES = vocabulary(receiverFields.listenSourceType);
const ALLOWED_ACTION_TYPES = vocabulary(receiverFields.actionType);
const ALLOWED_ANIMATION_INTENSITY = vocabulary(receiverFields.animationIntensity);
const ALLOWED_EXIT_ANIMATION = vocabulary(receiverFields.exitAnimationPreset);
const ALLOWED_PLAY_MODE = vocabulary(receiverFields.targetPlayMode);
const ALLOWED_END_BEHAVIOR = vocabulary(receiverFields.targetEndBehavior);
const ALLOWED_TIME_OPERATOR = vocabulary(receiverFields.timeOperator);
const ALLOWED_MOTION_MAPPING = vocabulary(receiverFields.motionMapping);
const ALLOWED_TAKEOVER_END = vocabulary(receiverFields.takeoverEndBehavior);

/**
 * Members that a receiver and the items of its `actions` have in common. An entry added here is
 * healed in both places.
 */
const ITEM_VOCABULARIES = [
  ['animationIntensity', ALLOWED_ANIMATION_INTENSITY],
  ['exitAnimationPreset', ALLOWED_EXIT_ANIMATION],
  ['targetPlayMode', ALLOWED_PLAY_MODE],
  ['targetEndBehavior', ALLOWED_END_BEHAVIOR],
] as const;
const RECEIVER_VOCABULARIES = [
  ...ITEM_VOCABULARIES,
  ['timeOperator', ALLOWED_TIME_OPERATOR],
  ['motionMapping', ALLOWED_MOTION_MAPPING],
  ['takeoverEndBehavior', ALLOWED_TAKEOVER_END],
] as const;

/**
 * The old name is translated before the lookup, which could only keep it or replace it with the
 * fallback, not map it to its successor.
 */
const currentActionType = (raw: unknown): string =>
  raw === 'mutate_variable' ? 'modify_variable' : known(ALLOWED_ACTION_TYPES, raw);

export function normalizeReceiver(raw: unknown): RawRecord {
  if (!isRawRecord(raw)) return { listenSourceType: 'signal', actionType: 'play_animation' };
  // Leaves out the two voice members and collects the rest in a new object, so the assignments
  // below don't reach the input. Members unknown to this code are kept.
  const { voiceTargetMode: _mode, voiceTargetState: _state, ...receiver } = raw;
  receiver.listenSourceType = known(ALLOWED_LISTEN_SOURCE_TYPES, receiver.listenSourceType);
  receiver.actionType = currentActionType(receiver.actionType);
  // A receiver without a list of actions doesn't get one.
  if (Array.isArray(receiver.actions)) receiver.actions = receiver.actions.map(normalizeReceiverActionItem);
  healPresent(receiver, RECEIVER_VOCABULARIES);
  return receiver;
}

/**
 * Follows the same path as a receiver for its action type and the shared members, but doesn't
 * check the others, such as the time operator.
 */
function normalizeReceiverActionItem(raw: unknown): RawRecord {
  if (!isRawRecord(raw)) return { actionType: 'play_animation' };
  const item: RawRecord = { ...raw, actionType: currentActionType(raw.actionType) };
  healPresent(item, ITEM_VOCABULARIES);
  return item;
}

const GLOW_EFFECT = vocabulary(FlowGlowConfigSchema.shape.effectType);

/**
 * Rebuilds the config from the members named here, so others are lost. The optional parts appear
 * only if the stored value has the right kind; a missing glow effect isn't invented.
 */
function normalizePolygonConfig(raw: unknown): RawRecord {
  const { points, lockPoints, activePointId, glowEffect, keyframes, bakeMeta } = isRawRecord(raw)
    ? raw
    : ({} as RawRecord);
  // Fewer than three points are discarded as a whole and not topped up. The default points are
  // copied one by one, so that polygons don't share objects that a later edit could change.
  return {
    points:
      Array.isArray(points) && points.length >= 3
        ? points.map(normalizePolygonPoint)
        : DEFAULT_STAGE_POLYGON_POINTS.map((point) => ({ ...point })),
    lockPoints: Boolean(lockPoints),
    activePointId: activePointId || '',
    ...(isRawRecord(glowEffect) && { glowEffect: normalizeGlowEffect(glowEffect) }),
    ...(Array.isArray(keyframes) && { keyframes: keyframes.map(normalizeKeyframe) }),
    ...(isRawRecord(bakeMeta) && { bakeMeta: normalizeBakeMeta(bakeMeta) }),
  };
}

/**
 * Takes the position from `map`, so the second point without an id becomes 'pt_2'. Polygon and
 * keyframes count in the same way, which gives points without ids matching ones by position.
 * Coordinates are limited to 0 to 1.
 */
function normalizePolygonPoint(raw: unknown, index: number): RawRecord {
  const point = isRawRecord(raw) ? raw : {};
  return {
    id: point.id || `pt_${index + 1}`,
    name: point.name || `点 ${index + 1}`,
    x: clampedOr(point.x, 0, 1, 0),
    y: clampedOr(point.y, 0, 1, 0),
  };
}

/**
 * Numbers outside a range move to its nearest end, and values of other types get the last
 * argument: a speed of 9 becomes 5, a missing one 1.5. The effect is on unless `enabled` is
 * exactly false.
 */
function normalizeGlowEffect(raw: RawRecord): RawRecord {
  return {
    enabled: raw.enabled !== false,
    effectType: known(GLOW_EFFECT, raw.effectType),
    ...(Boolean(raw.presetId) && { presetId: raw.presetId }),
    primaryColor: textOr(raw.primaryColor, '#38bdf8'),
    secondaryColor: textOr(raw.secondaryColor, '#818cf8'),
    strokeWidth: clampedOr(raw.strokeWidth, 1, 20, 2.5),
    glowRadius: clampedOr(raw.glowRadius, 0, 30, 6),
    speed: clampedOr(raw.speed, 0.2, 5, 1.5),
    fillOpacity: clampedOr(raw.fillOpacity, 0, 1, 0.12),
  };
}

/**
 * An entry that isn't an object still gives a keyframe, at time 0, visible and without points, so
 * the number of keyframes stays the same. No minimum number of points applies.
 */
function normalizeKeyframe(raw: unknown): RawRecord {
  const { time, visible, points } = isRawRecord(raw) ? raw : ({} as RawRecord);
  return {
    time: clampedOr(time, 0, 7200, 0),
    visible: visible !== false,
    points: Array.isArray(points) ? points.map(normalizePolygonPoint) : [],
  };
}

function normalizeBakeMeta(raw: RawRecord): RawRecord {
  // Rounds before the limits are applied, so 0.4 becomes 0 and then 1, and 29.97 becomes 30. A
  // value that isn't a number is passed on for `clampedOr` to replace with 15.
  const fps = typeof raw.sampleFps === 'number' ? Math.round(raw.sampleFps) : raw.sampleFps;
  return {
    refTimeSec: clampedOr(raw.refTimeSec, 0, 7200, 0),
    scopeStartSec: clampedOr(raw.scopeStartSec, 0, 7200, 0),
    scopeEndSec: clampedOr(raw.scopeEndSec, 0, 7200, 0),
    sampleFps: clampedOr(fps, 1, 60, 15),
  };
}
