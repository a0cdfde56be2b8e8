/** The settings of each type of action. */
import type { ComponentType } from 'react';
import { pickEntryScene, type StageActionType, type StageEntity, type StageReceiverActionItem } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/index.ts';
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
  edit: Edit<Action>;
}

const CONTROLS: Partial<Record<StageActionType, ComponentType<ActionProps & { entity: StageEntity }>>> = {
  plugin_action: ({ action }) => <Note tone="info">触发插件动作 ➔ {action.pluginActionId || '未指定动作'}</Note>,
  emit_signal: SignalControls,
  switch_play_mode: PlayModeControls,
  takeover_animation: () => (
    <Note tone="info">实时接收上方监听的运动信号流，按手势/按住进度 (0.0~1.0) 实时擦帧驱动当前贴片动效</Note>
  ),
  stream_opacity: () => <Note tone="info">实时接收上方监听的运动信号流，动态驱动当前贴片的不透明度 (0~100%)</Note>,
  stream_rotation: () => <Note tone="info">实时接收上方监听的运动信号流，动态驱动当前贴片的旋转角度 (0~360°)</Note>,
  play_audio: SoundControls,
  play_animation: AnimationControls,
  show_entity: AnimationControls,
  hide_entity: ExitAnimationControls,
  trigger_output: OutputSelect,
  system_restart: ChapterSelect,
  modify_variable: VariableControls,
};

export function ActionControls(props: ActionProps & { entity: StageEntity }) {
  const Controls = CONTROLS[effectiveActionType(props.action.actionType, useCardSurroundings().stageKind)];
  return Controls ? <Controls {...props} /> : null;
}

function SoundControls({ action, edit }: ActionProps) {
  if (!useCardSurroundings().resources) return <Note>(未检测到音频资产库)</Note>;
  return (
    <AssetRow
      kind="audios"
      emptyLabel="— 选择音频文件 —"
      value={action.audioAssetId}
      onChange={(audioAssetId) => edit({ audioAssetId })}
    />
  );
}

function SignalControls({ action, edit }: ActionProps) {
  return (
    <div className="sticker-line">
      <DebouncedTextField
        ariaLabel="广播的信号"
        className="basis-20! font-medium"
        placeholder="自定义信号名称 (如: 开启宝箱)"
        value={action.signalName}
        onCommit={(signalName) => edit({ signalName })}
      />
      <DelayField seconds={action.delaySec} title="触发后延时多少秒发射该信号 (0 为立即广播)" edit={edit} />
    </div>
  );
}

const playModeOf = (action: Action): PlayModeValues => ({
  playMode: action.targetPlayMode,
  speed: action.targetPlaySpeed,
  endBehavior: action.targetEndBehavior,
  freezeTimeSec: action.targetFreezeTimeSec,
  segmentedConfig: action.targetSegmentedConfig,
});

function PlayModeControls({ entity, action, edit }: ActionProps & { entity: StageEntity }) {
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

const AT_ONCE = { value: 'none', label: '直接显现 (无过渡动画)' };
const PRESETS = optionsOf({
  fade_in: '淡入显现 (Fade)',
  squash: '弹性挤压 (Squash)',
  shake: '左右抖动 (Shake)',
  flip: '翻转卡牌 (Flip)',
  wobble: '微动摇摆 (Wobble)',
  pulse: '呼吸脉冲 (Pulse)',
});
const INTENSITIES = optionsOf({ subtle: '微弱', normal: '标准', strong: '强烈', intense: '夸张' });

function AnimationControls({ action, edit }: ActionProps) {
  const isShowing = action.actionType === 'show_entity';
  return (
    <div className="sticker-line">
      <Select<string>
        ariaLabel="动画预设"
        className="is-wide"
        value={action.animationPreset}
        options={isShowing ? [AT_ONCE, ...PRESETS] : PRESETS}
        onChange={(animationPreset) => edit({ animationPreset })}
      />
      {!(isShowing && action.animationPreset === 'none') && (
        <>
          <Select
            ariaLabel="动画强度"
            title="动画强度"
            menuMinWidth={96}
            value={action.animationIntensity}
            options={INTENSITIES}
            onChange={(animationIntensity) => edit({ animationIntensity })}
          />
          <Measure
            title="动画时长(秒)"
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

const EXIT_PRESETS = optionsOf({
  none: '直接消失 (无退场动画)',
  fade_out: '平滑淡出 (Fade Out)',
  scale_down: '缩小退场 (Scale Down)',
  slide_down: '向下沉出 (Slide Down)',
  slide_up: '向上飘散 (Slide Up)',
  pop_out: '弹性爆裂 (Pop Out)',
});

function ExitAnimationControls({ action, edit }: ActionProps) {
  return (
    <div className="sticker-line">
      <span className="unity-unit">退场:</span>
      <Select
        ariaLabel="退场动效"
        className="basis-20!"
        value={action.exitAnimationPreset}
        options={EXIT_PRESETS}
        onChange={(exitAnimationPreset) => edit({ exitAnimationPreset })}
      />
      {action.exitAnimationPreset !== 'none' && (
        <Measure
          title="退场动效时长(秒)"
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
  const { outputs } = useCardSurroundings();
  return (
    <Select
      ariaLabel="目标出口"
      value={action.targetOutputId}
      options={[
        { value: '', label: outputs.length > 0 ? '— 选择目标出口 —' : '— 暂无可用出口 —' },
        ...outputs.map(({ id, name }) => ({ value: id, label: name, group: '本地出口: 视图自建' })),
      ]}
      onChange={(targetOutputId) => edit({ targetOutputId })}
    />
  );
}

function ChapterSelect({ action, edit }: ActionProps) {
  const chapters = useWork((work) => work.chapters) ?? [];
  const openings = chapters.map((chapter, index) => {
    const scene = pickEntryScene(chapter);
    const title = `${index === 0 ? '[总起点]' : '[分章开局]'} ${chapter.title || `第 ${index + 1} 章`}`;
    return { value: index, label: `${title} · 开局: ${scene?.label || scene?.id || '未知场景'}` };
  });
  return (
    <Select
      ariaLabel="目标章节"
      value={action.targetChapterIndex}
      options={openings.length > 0 ? openings : [{ value: 0, label: '— 暂无可用章节 —' }]}
      onChange={(targetChapterIndex) => edit({ targetChapterIndex })}
    />
  );
}

function VariableControls({ action, edit }: ActionProps) {
  const variables = localCandidates(useCardSurroundings().candidates);
  if (!action.variableMutation) return null;
  if (variables.length === 0) {
    return (
      <p className="prop-note">
        提示：微交互手势运算作用于本视图的临时过程变量；若需修改全局剧情变量（如好感度/道具），请选择动作【激活分支输出】并在出口上统一配置效果。
      </p>
    );
  }
  const editMutation = editField(
    edit,
    'variableMutation',
    (latest: Action) => latest.variableMutation ?? createMutation(),
  );
  return <MutationFields mutation={action.variableMutation} variables={variables} edit={editMutation} />;
}
