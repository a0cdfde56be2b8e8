/*
 * Draws the settings that belong to one action of a receiver, below the select that sets its type.
 * `ActionControls` works out the type in effect for this kind of stage and looks up a component in
 * `CONTROLS`; a type without an entry has nothing to set. The components keep no state of their
 * own: they read the action they are given and hand changes to `edit`, while outputs, resources
 * and variable candidates come from the card's surroundings. Where the new value depends on the
 * old one, `edit` gets a function of the latest action, so a late commit doesn't write back fields
 * from an earlier render.
 */
import type { ComponentType } from 'react';
import { pickEntryScene, type StageActionType, type StageEntity, type StageReceiverActionItem } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { useWork } from '#studio/state/document/openWork.ts';
import { applyChange, type Edit, editField } from '../card/edits.ts';
import { AssetRow, Measure, Note, optionsOf, Select } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import { localCandidates } from '../card/variableCandidates.ts';
import { type PlayModeValues, StageAnimationPlayModeConfig } from '../kinds/animation/PlayModeConfig.tsx';
import { createMutation, effectiveActionType } from './actionList.ts';
import { DelayField, MutationFields } from './fields.tsx';

type Action = StageReceiverActionItem;

interface ActionProps {
  action: Action;
  /**
   * Takes either the changed fields or a function that derives them from the latest action. Both
   * forms are used below.
   */
  edit: Edit<Action>;
}

/**
 * Returns a component and not an element, because the text must be translated by a hook while
 * rendering. It is called once per table entry when the module loads; calling it during a render
 * would give React a new component type each time and remount the note.
 */
const motionNote = (key: string, text: string) =>
  function MotionNote() {
    const { t } = useLanguage();
    return <Note tone="info">{t(key, text)}</Note>;
  };

/**
 * Partial on purpose: `toggle_visibility`, for one, has nothing to set and no entry. The function
 * declarations further down are hoisted and can be named here, but `motionNote` is a const and has
 * to stand above the table.
 */
const CONTROLS: Partial<Record<StageActionType, ComponentType<ActionProps & { entity: StageEntity }>>> = {
  plugin_action: PluginActionNote,
  emit_signal: SignalControls,
  switch_play_mode: PlayModeControls,
  takeover_animation: motionNote(
    'stage.signals.motion_signal_above',
    '实时接收上方监听的运动信号流，按手势/按住进度 (0.0~1.0) 实时擦帧驱动当前贴片动效',
  ),
  stream_opacity: motionNote(
    'stage.signals.motion_signal_above_sets',
    '实时接收上方监听的运动信号流，动态驱动当前贴片的不透明度 (0~100%)',
  ),
  stream_rotation: motionNote(
    'stage.signals.motion_signal_above_turns',
    '实时接收上方监听的运动信号流，动态驱动当前贴片的旋转角度 (0~360°)',
  ),
  play_audio: SoundControls,
  play_animation: AnimationControls,
  show_entity: AnimationControls,
  hide_entity: ExitAnimationControls,
  trigger_output: OutputSelect,
  system_restart: ChapterSelect,
  modify_variable: VariableControls,
};

export function ActionControls(props: ActionProps & { entity: StageEntity }) {
  // The lookup uses the effective type and not the stored one, the same as the type select, so
  // that the controls fit the type which the select shows.
  const Controls = CONTROLS[effectiveActionType(props.action.actionType, useCardSurroundings().stageKind)];
  return Controls ? <Controls {...props} /> : null;
}

/**
 * Read only: which plugin action runs is chosen in the type select, and this note just names it.
 */
function PluginActionNote({ action }: ActionProps) {
  const { t } = useLanguage();
  return (
    <Note tone="info">
      {t('stage.signals.plugin_action', '触发插件动作 ➔')}{' '}
      {action.pluginActionId || t('stage.signals.no_action_chosen', '未指定动作')}
    </Note>
  );
}

function SoundControls({ action, edit }: ActionProps) {
  const { t } = useLanguage();
  // The hook runs on each render before the branch, so the order of hooks stays the same whether
  // or not there are resources. Without them there is no library to choose from, and the note
  // stands in for the row.
  if (!useCardSurroundings().resources)
    return <Note>{t('stage.signals.no_audio_assets', '(未检测到音频资产库)')}</Note>;
  return (
    <AssetRow
      kind="audios"
      emptyLabel={t('stage.signals.choose_sound', '— 选择音频文件 —')}
      value={action.audioAssetId}
      onChange={(audioAssetId) => edit({ audioAssetId })}
    />
  );
}

function SignalControls({ action, edit }: ActionProps) {
  const { t } = useLanguage();
  // `edit` goes to `DelayField` as it is, since the delay is a field of the action itself. The
  // name is committed as typed; trimming is left to whoever compares signals.
  return (
    <div className="sticker-line">
      <DebouncedTextField
        ariaLabel={t('stage.signals.signal_broadcast', '广播的信号')}
        className="basis-20! font-medium"
        placeholder={t('stage.signals.signal_name', '自定义信号名称 (如: 开启宝箱)')}
        value={action.signalName}
        onCommit={(signalName) => edit({ signalName })}
      />
      <DelayField
        seconds={action.delaySec}
        title={t('stage.signals.seconds_until_signal', '触发后延时多少秒发射该信号 (0 为立即广播)')}
        edit={edit}
      />
    </div>
  );
}

/**
 * The play mode form is shared with the animation card and knows plain names such as `speed`,
 * while an action stores the same values with a `target` prefix. This is the way in; `write` below
 * is the way back, and a field added here must be added there too.
 */
const playModeOf = (action: Action): PlayModeValues => ({
  playMode: action.targetPlayMode,
  speed: action.targetPlaySpeed,
  endBehavior: action.targetEndBehavior,
  freezeTimeSec: action.targetFreezeTimeSec,
  segmentedConfig: action.targetSegmentedConfig,
});

function PlayModeControls({ entity, action, edit }: ActionProps & { entity: StageEntity }) {
  // Translates the latest action, applies the change and translates back. A change of `speed`
  // alone therefore returns `targetPlaySpeed` together with the four other fields, whose values
  // come from the latest action and not from the one rendered.
  const write = (change: Partial<PlayModeValues>) =>
    edit((latest) => {
      const next = applyChange(playModeOf(latest), change);
      return {
        targetPlayMode: next.playMode,
        targetPlaySpeed: next.speed,
        targetEndBehavior: next.endBehavior,
        targetFreezeTimeSec: next.freezeTimeSec,
        targetSegmentedConfig: next.segmentedConfig,
      };
    });
  return (
    <StageAnimationPlayModeConfig
      entity={entity}
      layoutMode="compact_card"
      values={playModeOf(action)}
      onChange={write}
    />
  );
}

/**
 * Kept apart from `presets`, because appearing without a transition makes sense for showing a
 * sticker but not for playing an effect.
 */
const atOnce = (t: TranslateFn) => ({ value: 'none', label: t('stage.signals.once', '直接显现 (无过渡动画)') });
/**
 * Option lists are functions of `t`, so their labels follow a change of language; the keys are the
 * values stored in the action.
 */
const presets = (t: TranslateFn) =>
  optionsOf({
    fade_in: t('stage.signals.fade', '淡入显现 (Fade)'),
    squash: t('stage.signals.squash', '弹性挤压 (Squash)'),
    shake: t('stage.signals.shake', '左右抖动 (Shake)'),
    flip: t('stage.signals.flip', '翻转卡牌 (Flip)'),
    wobble: t('stage.signals.wobble', '微动摇摆 (Wobble)'),
    pulse: t('stage.signals.pulse', '呼吸脉冲 (Pulse)'),
  });
const intensities = (t: TranslateFn) =>
  optionsOf({
    subtle: t('stage.signals.slight', '微弱'),
    normal: t('stage.signals.normal', '标准'),
    strong: t('stage.signals.strong', '强烈'),
    intense: t('stage.signals.extreme', '夸张'),
  });

/**
 * Serves both `play_animation` and `show_entity`, which store preset, strength and duration in the
 * same fields.
 */
function AnimationControls({ action, edit }: ActionProps) {
  const { t } = useLanguage();
  // Decides two things: whether `none` is offered, and whether choosing it hides strength and
  // duration. A `play_animation` action that still holds `none` from elsewhere keeps both fields
  // visible.
  const isShowing = action.actionType === 'show_entity';
  return (
    <div className="sticker-line">
      <Select<string>
        ariaLabel={t('stage.signals.animation_preset', '动画预设')}
        className="is-wide"
        value={action.animationPreset}
        options={isShowing ? [atOnce(t), ...presets(t)] : presets(t)}
        onChange={(animationPreset) => edit({ animationPreset })}
      />
      {!(isShowing && action.animationPreset === 'none') && (
        <>
          <Select
            ariaLabel={t('stage.signals.strength', '动画强度')}
            title={t('stage.signals.strength', '动画强度')}
            menuMinWidth={96}
            value={action.animationIntensity}
            options={intensities(t)}
            onChange={(animationIntensity) => edit({ animationIntensity })}
          />
          <Measure
            title={t('stage.signals.duration', '动画时长(秒)')}
            unit="s"
            min={0.05}
            max={10}
            step={0.1}
            value={action.animationDuration}
            onCommit={(animationDuration) => edit({ animationDuration })}
          />
        </>
      )}
    </div>
  );
}

/**
 * Unlike the entrance presets, this list contains `none` itself, as it is used for hiding alone.
 */
const exitPresets = (t: TranslateFn) =>
  optionsOf({
    none: t('stage.signals.once_2', '直接消失 (无退场动画)'),
    fade_out: t('stage.signals.fade_out', '平滑淡出 (Fade Out)'),
    scale_down: t('stage.signals.scale_down', '缩小退场 (Scale Down)'),
    slide_down: t('stage.signals.slide_down', '向下沉出 (Slide Down)'),
    slide_up: t('stage.signals.slide_up', '向上飘散 (Slide Up)'),
    pop_out: t('stage.signals.pop_out', '弹性爆裂 (Pop Out)'),
  });

function ExitAnimationControls({ action, edit }: ActionProps) {
  const { t } = useLanguage();
  // With `none` the duration is hidden but not cleared: the select changes the preset alone, so
  // the earlier length is there again when another preset is chosen.
  return (
    <div className="sticker-line">
      <span className="unity-unit">{t('stage.signals.exit', '退场:')}</span>
      <Select
        ariaLabel={t('stage.signals.exit_animation', '退场动效')}
        className="basis-20!"
        value={action.exitAnimationPreset}
        options={exitPresets(t)}
        onChange={(exitAnimationPreset) => edit({ exitAnimationPreset })}
      />
      {action.exitAnimationPreset !== 'none' && (
        <Measure
          title={t('stage.signals.length_exit_animation', '退场动效时长(秒)')}
          unit="s"
          min={0.05}
          max={5}
          step={0.05}
          value={action.exitDurationSec}
          onCommit={(exitDurationSec) => edit({ exitDurationSec })}
        />
      )}
    </div>
  );
}

function OutputSelect({ action, edit }: ActionProps) {
  const { t } = useLanguage();
  const { outputs } = useCardSurroundings();
  // The first option has an empty value and stands for no choice. Its label tells whether there is
  // something to choose or the stage has no outputs yet.
  return (
    <Select
      ariaLabel={t('stage.signals.exit_2', '目标出口')}
      value={action.targetOutputId}
      options={[
        {
          value: '',
          label:
            outputs.length > 0
              ? t('stage.signals.choose_exit', '— 选择目标出口 —')
              : t('stage.signals.no_exits', '— 暂无可用出口 —'),
        },
        ...outputs.map(({ id, name }) => ({
          value: id,
          label: name,
          group: t('stage.signals.exits_stage', '本地出口: 视图自建'),
        })),
      ]}
      onChange={(targetOutputId) => edit({ targetOutputId })}
    />
  );
}

/**
 * Offers the chapters of the open work as places to restart from. A choice stores the chapter's
 * index and clears `targetChapterUnitId` in the same edit, so that a unit id from an earlier
 * target can't remain beside the new index.
 */
function ChapterSelect({ action, edit }: ActionProps) {
  const { t } = useLanguage();
  // Falls back to an empty list when the work has no chapters to give; the select then shows a
  // single option with the value 0.
  const chapters = useWork((work) => work.chapters) ?? [];
  // The stored value counts from 0 and the title from 1: an untitled chapter at index 2 is called
  // 第 3 章. Index 0 is marked as the overall start.
  const openings = chapters.map((chapter, index) => {
    // May find no scene, hence the optional access below: the label is tried first, then the id,
    // then a text for an unknown scene.
    const scene = pickEntryScene(chapter);
    const title = `${index === 0 ? t('stage.signals.start', '[总起点]') : t('stage.signals.chapter', '[分章开局]')} ${chapter.title || t('stage.signals.chapter_2', '第 {n} 章', { n: index + 1 })}`;
    return {
      value: index,
      label: t('stage.signals.starts', '{title} · 开局: {label}', {
        title,
        label: scene?.label || scene?.id || t('stage.signals.unknown_scene', '未知场景'),
      }),
    };
  });
  return (
    <Select
      ariaLabel={t('stage.signals.chapter_3', '目标章节')}
      value={action.targetChapterIndex}
      options={
        openings.length > 0 ? openings : [{ value: 0, label: t('stage.signals.no_chapters', '— 暂无可用章节 —') }]
      }
      onChange={(targetChapterIndex) => edit({ targetChapterIndex, targetChapterUnitId: undefined })}
    />
  );
}

function VariableControls({ action, edit }: ActionProps) {
  const { t } = useLanguage();
  // Story and player variables are filtered out, since this action works on the variables of the
  // stage itself. The hint below sends the user to an output for the others.
  const variables = localCandidates(useCardSurroundings().candidates);
  // Has to come after the hooks above, which must run on each render.
  if (!action.variableMutation) return null;
  if (variables.length === 0) {
    return (
      <p className="prop-note">
        {t(
          'stage.signals.mutation_hint',
          '提示：微交互手势运算作用于本视图的临时过程变量；若需修改全局剧情变量（如好感度/道具），请选择动作【激活分支输出】并在出口上统一配置效果。',
        )}
      </p>
    );
  }
  // Narrows `edit` from the action to its mutation, so that `MutationFields` needs to know nothing
  // of actions. The fallback covers a latest action that has lost its mutation since this render.
  const editMutation = editField(
    edit,
    'variableMutation',
    (latest: Action) => latest.variableMutation ?? createMutation(),
  );
  return <MutationFields mutation={action.variableMutation} variables={variables} edit={editMutation} />;
}
