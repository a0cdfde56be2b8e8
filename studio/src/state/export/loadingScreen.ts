/** Previews the loading screen in every state of the boot, and checks that viewers can get past it. */
import { judgeNamedConditions, resolveStageEntityMedia, StageRuntimeEngine } from '#core';
import {
  BOOT_ACTIONS,
  BOOT_PLUGIN_ID,
  buildBootVariables,
  buildCountdownVariables,
  isStageSystemMediaBindingAllowed,
  type PloqResources,
  type PloqSnapshot,
  readStageVariable,
  resolveAssetUrl,
  resolveStageProgress,
  type StageEntity,
  type StageReceiverActionItem,
  type StageSignalReceiver,
  stageVariableScope,
  type StageVariableStore,
  SYSTEM_READ_ONLY_VARIABLES,
  type UniversalStageData,
  type VariableValue,
} from '#schema';
import { joined, translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { mediaUrl, stageMediaBindings } from './mediaBindings.ts';

type Variables = Readonly<Record<string, VariableValue>>;

// Media from variables

export function resolveStudioStageEntityMedia(
  entity: StageEntity,
  resources: PloqResources | undefined,
  variables: StageVariableStore,
): { source: string; poster: string } {
  const media = resolveStageEntityMedia(entity, resources, variables);
  const isVideo = entity.type === 'video';
  const sourceType = isVideo ? entity.video?.sourceType : entity.visual.backgroundSourceType;
  // Only a variable can hold a bare asset id that still needs an address here; for other source
  // types the result stands.
  if (sourceType !== 'variable') return media;
  return { ...media, source: mediaUrl(resources, isVideo ? 'videos' : 'images', media.source) };
}

/** Replaces the asset ids in media variables with addresses. */
export function compileStageMediaPreview(
  stage: UniversalStageData,
  globalVariables: Variables,
  resources: PloqResources | undefined,
): { stage: UniversalStageData; globalVariables: Variables } {
  const locals = new Map(stage.localVariables.map(({ name, defaultValue }) => [name, defaultValue]));
  const localUrls = new Map<string, string>();
  const globalUrls = new Map<string, string>();
  for (const { variableName, kind } of stage.entities.flatMap(stageMediaBindings)) {
    // A system variable bound to the wrong kind of media is left out, so its value isn't
    // rewritten. A picture bound to the variable of the loading video is such a case.
    if (!isStageSystemMediaBindingAllowed(variableName, kind === 'videos' ? 'video' : 'image')) continue;
    // A name without a scope prefix is looked up among the global variables.
    const value = readStageVariable(variableName, { local: locals, global: globalVariables, defaultScope: 'global' });
    if (typeof value !== 'string') continue;
    const url = mediaUrl(resources, kind, value);
    const { name, scope } = stageVariableScope(variableName);
    // Recording only values that differ makes the function settle: once "img-1" has become an
    // address, the next pass records nothing.
    if (url !== value) (scope === 'local' ? localUrls : globalUrls).set(name, url);
  }
  const localVariables = stage.localVariables.map((variable) => {
    const url = localUrls.get(variable.name);
    // Variables that no address replaces keep their identity as objects.
    return url === undefined ? variable : { ...variable, defaultValue: url };
  });
  // A half in which nothing changed is returned as it was given, so callers can compare by
  // reference to see whether there is anything to update.
  return {
    stage: localUrls.size > 0 ? { ...stage, localVariables } : stage,
    globalVariables: globalUrls.size > 0 ? { ...globalVariables, ...Object.fromEntries(globalUrls) } : globalVariables,
  };
}

// Preview

export const loadingPreviewStates = (t: TranslateFn) =>
  [
    { id: 'loading', label: t('stage.loading.loading_2', '加载中') },
    { id: 'permission', label: t('stage.loading.permission_needed', '待授权') },
    { id: 'authorizing', label: t('stage.loading.asking_permission', '授权中') },
    { id: 'ready', label: t('stage.loading.ready_start', '待开始') },
    { id: 'error', label: t('stage.loading.error', '错误') },
  ] as const;
/**
 * Derived from the list above, so a state added there becomes part of this type without a second
 * edit.
 */
export type LoadingPreviewState = ReturnType<typeof loadingPreviewStates>[number]['id'];

/** Returns the variables that the player gives the loading screen in this state, with sample texts. */
export function loadingPreviewVariables(
  state: LoadingPreviewState,
  progress: number,
  completed = false,
  media: { coverUrl?: string; loadingVideoUrl?: string } = {},
): Record<string, VariableValue> {
  const label = loadingPreviewStates(translate).find(({ id }) => id === state)?.label ?? '';
  const asksPermission = state === 'permission' || state === 'authorizing';
  // The progress argument counts only while loading. With 40, for example, "loading" shows 40,
  // "ready" shows 100 and "error" shows 0.
  const settledProgress = state === 'error' ? 0 : 100;
  return buildBootVariables({
    progress: state === 'loading' ? progress : settledProgress,
    label: completed ? translate('stage.loading.done_story', '预览完成（不会进入剧情）') : label,
    needsUserGesture: asksPermission || state === 'ready',
    gestureType: asksPermission ? 'permission' : 'ready',
    isPermissionRequesting: state === 'authorizing',
    completed,
    errorMessage: state === 'error' ? translate('stage.loading.example_error', '预览错误状态') : '',
    ...media,
  });
}

/** Returns the variables that the player itself sets for a stage. Only the loading screen gets those of the boot. */
export function previewHostVariables(
  isLoadingScreen: boolean,
  state: LoadingPreviewState,
  progress: number,
  { main, resources }: { main: Pick<PloqSnapshot['main'], 'meta'>; resources?: PloqResources | undefined },
  completed = false,
): Record<string, VariableValue> {
  // The countdown variables are present on every stage, at zero because no countdown runs in the
  // preview.
  const countdown = buildCountdownVariables(0, 0);
  if (!isLoadingScreen) return countdown;
  const { gameCoverAssetId, gameVideoAssetId } = main.meta;
  const media = {
    coverUrl: resolveAssetUrl(resources, 'images', gameCoverAssetId),
    loadingVideoUrl: resolveAssetUrl(resources, 'videos', gameVideoAssetId),
  };
  return { ...countdown, ...loadingPreviewVariables(state, progress, completed, media) };
}

/**
 * Finds the picture to show as the cover of the loading screen. The entity with the id
 * "boot-cover" decides, judged by the initial values of the story variables. The work's own cover
 * is used if there is no such entity or if its media resolves to an empty source.
 */
export function resolveLoadingScreenCoverUrl({ main, resources, variables }: PloqSnapshot): string {
  const workCover = resolveAssetUrl(resources, 'images', main.meta.gameCoverAssetId);
  const cover = main.loadingScreen?.stage.entities.find(({ id }) => id === 'boot-cover');
  if (!cover) return workCover;
  const story = variables.importantInfo.map(({ name, initialValue }) => ({ name, value: initialValue }));
  // Each value is stored under its bare name and with the "global:" prefix, since a binding may be
  // written either way. The boot cover comes last, so it wins over a story variable of the same
  // name.
  const values = [...story, { name: '__boot_cover_url', value: workCover }].flatMap(
    ({ name, value }): [string, VariableValue][] => [
      [name, value],
      [`global:${name}`, value],
    ],
  );
  return resolveStudioStageEntityMedia(cover, resources, new Map(values)).source || workCover;
}

/** Returns the state after an action of the screen. The caller handles restarting and finishing. */
export function advanceLoadingPreview(
  state: LoadingPreviewState,
  pluginId: string,
  actionId: string,
): LoadingPreviewState {
  // Actions of other plugins never move the boot.
  if (pluginId !== BOOT_PLUGIN_ID) return state;
  // Both retry and back start over from any state.
  if (actionId === BOOT_ACTIONS.retry || actionId === BOOT_ACTIONS.back) return 'loading';
  if (actionId !== BOOT_ACTIONS.advance) return state;
  if (state === 'permission') return 'authorizing';
  // An advance in "ready" leaves the state alone, since finishing is up to the caller. In
  // "loading" and "error" an advance has no effect.
  return state === 'authorizing' ? 'ready' : state;
}

// Checks

export interface LoadingScreenIssue {
  severity: 'error' | 'warn';
  /** The faulty entity; absent if the fault is that an entity is missing. */
  nodeId?: string;
  /**
   * Already translated and ready to show to the author.
   */
  message: string;
}

/**
 * Lists the states in which the viewer has to act, with the boot action that a control must
 * trigger there. No control is demanded while loading or while the permission is being asked for.
 */
const requiredStates = (t: TranslateFn) =>
  [
    { state: 'ready', action: BOOT_ACTIONS.advance, label: t('stage.loading.ready_start', '待开始') },
    { state: 'permission', action: BOOT_ACTIONS.advance, label: t('stage.loading.permission_needed', '待授权') },
    { state: 'error', action: BOOT_ACTIONS.retry, label: t('stage.loading.retry_after_error', '错误重试') },
  ] as const;

/**
 * Loading is probed at its beginning, middle and end, because a binding may be valid at one value
 * and not at another. The other states have a fixed progress, so one probe each is enough.
 */
const PROGRESS_PROBES: readonly [LoadingPreviewState, number][] = [
  ['loading', 0],
  ['loading', 50],
  ['loading', 100],
  ['ready', 100],
  ['permission', 100],
  ['error', 0],
];

/**
 * Creates an engine that judges conditions in one state of the boot. Conditions on story variables fail here: the
 * screen may change these variables, so a button that needs them isn't sure to work.
 */
function createEvaluator(
  { main }: Pick<PloqSnapshot, 'main'>,
  state: LoadingPreviewState,
  progress = 100,
): StageRuntimeEngine {
  const localVariables = main.loadingScreen?.stage.localVariables ?? [];
  const outputs = main.loadingScreen?.stage.outputs ?? [];
  // The engine gets no entities, since callers pass in the entity or condition to judge. Its
  // global variables are just those of the countdown and the boot, which is why conditions on
  // story variables find no value.
  return new StageRuntimeEngine({
    stage: { version: 1, canvasMode: 'letterbox', bgNaturalRatio: 0, localVariables, outputs, entities: [] },
    globalVariables: { ...buildCountdownVariables(0, 0), ...loadingPreviewVariables(state, progress) },
    readOnlyGlobalVariables: SYSTEM_READ_ONLY_VARIABLES,
  });
}

/**
 * Decides whether a receiver's guard lets it act at this moment. The answer depends on the
 * mutations that the evaluator has already been given.
 */
function receiverEnabled(
  { variableConditions, variableCondition }: StageSignalReceiver,
  evaluator: StageRuntimeEngine,
): boolean {
  const judge: Parameters<typeof judgeNamedConditions>[1] = (condition) => evaluator.evaluateCondition(condition);
  // The list of named conditions takes precedence. The single condition is asked only if the list
  // gives no verdict, that is null or undefined.
  return judgeNamedConditions(variableConditions, judge) ?? evaluator.evaluateCondition(variableCondition);
}

/**
 * Lists the boot actions that a click triggers, except through signals with a delay of their own. Empty if signals
 * trigger each other in a cycle.
 */
function clickActions(entity: StageEntity, entities: readonly StageEntity[], evaluator: StageRuntimeEngine): string[] {
  // Kept in the order in which the actions run, because the caller looks at which of them comes
  // first.
  const reached: string[] = [];
  // Holds the signals on the current path, not all that were ever sent. Two branches that both
  // send "c" are therefore no cycle, while "go" leading to "b" and back to "go" is one.
  const sending = new Set<string>();
  let isCircular = false;

  function send(signalName: string): void {
    const signal = signalName.trim();
    // A blank signal would otherwise match every receiver whose own signal is blank.
    if (!signal) return;
    // Once set, this stays set and stops every further signal, so the recursion ends.
    isCircular ||= sending.has(signal);
    if (isCircular) return;
    sending.add(signal);
    for (const receiver of entities.flatMap(({ receivers }) => receivers)) {
      const listens = receiver.listenSourceType === 'signal' && receiver.listenSignal.trim() === signal;
      // The guard is judged only when its receiver's turn comes, so it sees the mutations made by
      // earlier receivers of the same click.
      if (!listens || !receiverEnabled(receiver, evaluator)) continue;
      // A receiver without a list of actions carries a single action in its own members, so it is
      // run as if it were that action.
      (receiver.actions.length > 0 ? receiver.actions : [receiver]).forEach(run);
    }
    // Taking the signal off the path lets a later branch send it again without being mistaken for
    // a cycle.
    sending.delete(signal);
  }

  function run(action: StageReceiverActionItem | StageSignalReceiver): void {
    const { actionType, variableMutation, pluginActionId = '' } = action;
    if (actionType === 'plugin_action') {
      // Actions of other plugins are passed over, as they don't move the boot.
      if (action.pluginId?.trim() === BOOT_PLUGIN_ID && pluginActionId.trim()) reached.push(pluginActionId.trim());
    } else if (actionType === 'emit_signal') {
      // A delayed signal isn't followed, since its effect doesn't come with the click itself.
      if (action.delaySec <= 0) send(action.signalName);
    } else if ((actionType === 'mutate_variable' || actionType === 'modify_variable') && variableMutation) {
      evaluator.applyMutation(variableMutation.variableName, variableMutation.operator, variableMutation.value);
    }
  }

  for (const { event, delaySec, mutation, signalName } of entity.emitters) {
    // A delayed emitter is skipped as a whole, so its mutation doesn't count either.
    if (event !== 'click' || delaySec > 0) continue;
    // The mutation has to precede the signal, because a receiver's guard may depend on it. A click
    // that sets "ready" to 1 and then sends "go" passes a guard that asks for 1.
    if (mutation) evaluator.applyMutation(mutation.variableName, mutation.operator, mutation.value);
    send(signalName);
  }
  // A cycle discards even the actions reached before it was found, so such a click never counts as
  // a way on.
  return isCircular ? [] : reached;
}

/** Lists the reasons why viewers may be unable to click an entity at some moment. */
function unusableReasons({ ignoreEvents, defaultVisibility, transform, visual, timeWindow }: StageEntity): string[] {
  // A window from 0 to -1 covers the whole time. Starting at 2, or ending at any other value,
  // makes the entity temporary.
  const isTemporary = timeWindow !== undefined && (timeWindow.from > 0 || timeWindow.to !== -1);
  // The negated comparisons also catch values that aren't numbers: NaN > 0 is false, so a width or
  // an opacity of NaN counts as unusable.
  const reasons: [boolean, string][] = [
    [ignoreEvents, translate('stage.loading.clicks_go_through', 'ignoreEvents 禁用交互')],
    [defaultVisibility === 'hidden', translate('stage.loading.hidden_first', 'defaultVisibility 初始隐藏')],
    [!(transform.w > 0 && transform.h > 0), translate('stage.loading.has_no_size', 'zero size（尺寸为零）')],
    [!(visual.opacity > 0), translate('stage.loading.transparent', '不透明度为零')],
    [isTemporary, translate('stage.loading.isnt_there_all', 'timeWindow 非常驻，无法保证用户任意时刻点击')],
  ];
  return reasons.filter(([applies]) => applies).map(([, reason]) => reason);
}

const nameOf = ({ name, id }: StageEntity): string => name || id;

/**
 * Runs all checks on the loading screen and returns their issues, those about controls first. A
 * work without a loading screen has none.
 */
export function validateLoadingScreenHealth(snapshot: Pick<PloqSnapshot, 'main'>): LoadingScreenIssue[] {
  const entities = snapshot.main.loadingScreen?.stage.entities;
  if (!entities) return [];
  return [...checkControls(snapshot, entities), ...checkProgressBars(snapshot, entities)];
}

/** Checks that each required state has a control that leads on. Without one, viewers are stuck. */
function checkControls(snapshot: Pick<PloqSnapshot, 'main'>, entities: readonly StageEntity[]): LoadingScreenIssue[] {
  const issues: LoadingScreenIssue[] = [];
  // Shared by all states, so an entity that would serve both the start and the permission state is
  // warned about once.
  const warned = new Set<string>();
  // A canvas is left out even if it has a click emitter, so it can't serve as the control.
  const clickable = entities.filter(
    ({ type, emitters }) => type !== 'canvas' && emitters.some(({ event }) => event === 'click'),
  );
  for (const { state, action, label } of requiredStates(translate)) {
    let hasControl = false;
    for (const entity of clickable) {
      // Each pair of state and entity gets an engine of its own, because following a click changes
      // variables. Visibility is asked first for the same reason: it has to describe the screen
      // before the click.
      const { isVisible, actions } = probe(snapshot, state, 100, (evaluator) => ({
        isVisible: evaluator.isEntityVisible(entity),
        actions: clickActions(entity, entities, evaluator),
      }));
      const reasons = unusableReasons(entity);
      // The warning is limited to entities that do reach the needed action, so unusable entities
      // with other purposes stay unmentioned.
      if (actions.includes(action) && reasons.length > 0 && !warned.has(entity.id)) {
        warned.add(entity.id);
        const message = translate('stage.loading.start_screens_button', '加载画面入口 [{name}] 不可常用：{names}', {
          name: nameOf(entity),
          names: joined(reasons, '；'),
        });
        issues.push({ severity: 'warn', nodeId: entity.id, message });
      }
      // Going back restarts the boot, so whatever follows it doesn't help. With "back" and then
      // "advance" the first match is "back", and the control doesn't count; the other way round it
      // does.
      const leadsTo = actions.find((reached) => reached === action || reached === BOOT_ACTIONS.back);
      // One good control is enough, but the loop goes on so that the remaining entities can still
      // be warned about.
      hasControl ||= isVisible && reasons.length === 0 && leadsTo === action;
    }
    if (hasControl) continue;
    const demand = translate(
      'stage.loading.one_needed_can',
      '需可见、可点击、常驻，且单次 click 同步到达 {id}.{action}（含显隐及动作守卫条件）',
      { id: BOOT_PLUGIN_ID, action },
    );
    // No entity is named, as the fault is that a suitable one is missing.
    issues.push({
      severity: 'error',
      message: translate('stage.loading.start_screen_has', '加载画面在{label}状态缺少有效 {action} 入口：{demand}', {
        label,
        action,
        demand,
      }),
    });
  }
  return issues;
}

function checkProgressBars(
  snapshot: Pick<PloqSnapshot, 'main'>,
  entities: readonly StageEntity[],
): LoadingScreenIssue[] {
  // Keyed by entity id, which keeps one issue for each bar: the one from the first probe that
  // fails.
  const issues = new Map<string, LoadingScreenIssue>();
  const bars = entities.filter(({ type }) => type === 'progress');
  // Without bars there is nothing to probe, and no engine is created.
  for (const [state, progress] of bars.length > 0 ? PROGRESS_PROBES : []) {
    const variables = probe(snapshot, state, progress, (evaluator) => evaluator.getAllVariables());
    for (const bar of bars) {
      // A bar without any progress settings is reported as well, in the first state probed.
      if (issues.has(bar.id) || (bar.progress && resolveStageProgress(bar.progress, variables).valid)) continue;
      const demand = translate('stage.loading.needs_number_host', '需宿主或局部数值绑定，满值必须有限且大于零');
      const message = translate(
        'stage.loading.start_screens_progress',
        '加载画面进度 [{name}] 的 input/fullValue 无效（{state}）：{demand}',
        { name: nameOf(bar), state, demand },
      );
      issues.set(bar.id, { severity: 'error', nodeId: bar.id, message });
    }
  }
  return [...issues.values()];
}

/**
 * Lends an engine for one state to a question and disposes of it afterwards, even if the question
 * throws. The question has to be answered synchronously, since the engine is gone by the time a
 * promise would settle.
 */
function probe<T>(
  snapshot: Pick<PloqSnapshot, 'main'>,
  state: LoadingPreviewState,
  progress: number,
  ask: (evaluator: StageRuntimeEngine) => T,
): T {
  const evaluator = createEvaluator(snapshot, state, progress);
  try {
    return ask(evaluator);
  } finally {
    evaluator.dispose();
  }
}

/**
 * Throws if the loading screen has errors, with all their messages in one text, one to a line.
 * Warnings don't stop an export.
 */
export function assertLoadingScreenExportable(snapshot: Pick<PloqSnapshot, 'main'>): void {
  const errors = validateLoadingScreenHealth(snapshot).filter(({ severity }) => severity === 'error');
  if (errors.length === 0) return;
  throw new Error(
    [
      translate('stage.loading.start_screen_cant', '加载画面配置无法导出：'),
      ...errors.map(({ message }) => message),
    ].join('\n'),
  );
}
