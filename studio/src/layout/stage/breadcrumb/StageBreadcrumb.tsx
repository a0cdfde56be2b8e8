/*
 * Renders the bar that names the current stage and carries its tools: device, zoom, layout menu
 * and trial buttons. Play mode, zoom and the layout menu come in as props, while the device
 * controls and the trial clocks read the stage session themselves. The middle of the bar depends
 * on the mode: clocks during a trial, otherwise the kind of ending if the stage is one. Switching
 * the kind in an ending preset writes to the view state, not to the session.
 */
import { ChevronRight, Clock, Pencil, Play, RefreshCw, RotateCw, Skull, Trophy } from 'lucide-react';
import { type ReactNode, useSyncExternalStore } from 'react';
import { getSemanticBadgeStyle } from '#core';
import type { EndingType } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { TEST_DEVICE_PRESETS, type TestDevicePreset } from '#studio/layout/simulator/device-shell/devices.ts';
import type { ScaleMode } from '#studio/layout/simulator/device-shell/geometry.ts';
import { setView, type StageTarget } from '#studio/state/view/viewState.ts';
import { PlayheadReadout } from '../PlayheadReadout.tsx';
import { useStageSession } from '../session/session.ts';
import { getStageLayoutRestoreKind } from './layoutActions.tsx';

interface StageBreadcrumbProps {
  target: StageTarget;
  isPlayMode: boolean;
  onTogglePlayMode: () => void;
  /**
   * Undefined hides the reset button. Even when given, it is offered only in play mode.
   */
  onResetPlay: (() => void) | undefined;
  scaleMode: ScaleMode;
  onScaleModeChange: (mode: ScaleMode) => void;
  /**
   * Built by the parent and left out during a trial, so the layout can't be replaced from here
   * while the stage is being played.
   */
  layoutMenu: ReactNode;
}

/**
 * The values are either the word 'fit' or a plain factor, and the label is derived from the
 * factor: 0.75 reads "75%". It takes `t` because the label for 'fit' has to follow the language.
 */
const zooms = (t: TranslateFn) => [
  { value: 'fit' as const, label: t('stage.breadcrumb.fit', '自适应 (Fit)') },
  ...[0.5, 0.75, 1, 1.25, 1.5, 2].map((value) => ({ value, label: `${value * 100}%` })),
];

/** Names the stage, and holds the tools that concern it as a whole. */
export function StageBreadcrumb({
  target,
  isPlayMode,
  onTogglePlayMode,
  onResetPlay,
  scaleMode,
  onScaleModeChange,
  layoutMenu,
}: StageBreadcrumbProps) {
  const { t } = useLanguage();
  // Wider than a check of `targetType`: a preset whose `presetKind` is 'ending' counts too. Such a
  // preset gets the warning colour and the switch for its kind, though its chip still says that it
  // is a preset.
  const isEnding = getStageLayoutRestoreKind(target) === 'ending';
  // Keyed by `targetType`, so a new type of target needs an entry here, or its chip stays empty.
  // Both ending types share one label.
  const kinds = {
    preset: t('stage.breadcrumb.preset', '预制件'),
    ending: t('stage.breadcrumb.ending', '结局'),
    'ending-default': t('stage.breadcrumb.ending', '结局'),
    loading: t('stage.breadcrumb.work', '作品'),
    interaction: t('stage.breadcrumb.interaction', '交互'),
  };
  return (
    <div className="stage-bar">
      <div className="stage-bar-target">
        {target.chapterTitle && (
          <>
            <span className="truncate text-muted">{target.chapterTitle}</span>
            <ChevronRight size={12} className="flex-none text-faint" />
          </>
        )}
        <span className="stage-chip" style={getSemanticBadgeStyle(isEnding ? 'warn' : 'muted')}>
          {kinds[target.targetType]}
        </span>
        <strong className="truncate font-medium" title={target.targetLabel}>
          {target.targetLabel || t('stage.breadcrumb.unnamed', '未命名目标')}
        </strong>
      </div>
      {isPlayMode ? <TrialClocks /> : isEnding && <EndingKind target={target} />}
      <div className="stage-bar-tools">
        <div role="group" aria-label={t('stage.action.device_group', '设备视口')}>
          <DeviceControls />
          <RowSelect<ScaleMode>
            className="w-26"
            title={
              isPlayMode
                ? t('stage.breadcrumb.zoom_trial', '试用视口缩放比例')
                : t('stage.breadcrumb.zoom_stage', '画面排版监视器缩放比例（放大后可滚动查看）')
            }
            menuMinWidth={112}
            value={scaleMode}
            options={zooms(t)}
            onChange={onScaleModeChange}
          />
        </div>
        {!isPlayMode && layoutMenu}
        <div role="group" aria-label={t('stage.action.trial_group', '试玩')}>
          {isPlayMode && onResetPlay && (
            <StudioButton
              size="compact"
              title={t('stage.breadcrumb.start_trial_again', '重置当前试用状态与变量池')}
              onClick={onResetPlay}
            >
              <RefreshCw className="text-warn" />
              {t('stage.breadcrumb.reset', '重置本幕')}
            </StudioButton>
          )}
          <StudioButton
            size="compact"
            variant={isPlayMode ? 'secondary' : 'primary'}
            title={
              isPlayMode
                ? t('stage.breadcrumb.back_layout', '退出试用返回编辑排版')
                : t('stage.breadcrumb.play_stage_viewers', '切换为真机试用模式，测试手势与变量信号联动')
            }
            onClick={onTogglePlayMode}
          >
            {isPlayMode ? <Pencil /> : <Play />}
            {isPlayMode ? t('stage.breadcrumb.end_trial', '退出试用') : t('stage.breadcrumb.try_out', '试用本幕')}
          </StudioButton>
        </div>
      </div>
    </div>
  );
}

function DeviceControls() {
  const { t } = useLanguage();
  const { devicePresetId, setDevicePresetId, orientation, toggleOrientation, deviceW, deviceH } = useStageSession();
  // Turns the device id into a translation key, with hyphens replaced by underscores: an id
  // `a-b-c` looks up `stage.device.a_b_c`. The device's own name is the fallback.
  const deviceName = ({ id, name }: TestDevicePreset) => t(`stage.device.${id.replaceAll('-', '_')}`, name);
  // The first label is the present orientation and the second the one that a click leads to. In
  // landscape the button therefore offers portrait, and its tooltip names both.
  const [now, next] =
    orientation === 'landscape'
      ? [t('stage.breadcrumb.landscape', '横屏'), t('stage.breadcrumb.portrait', '竖屏')]
      : [t('stage.breadcrumb.portrait', '竖屏'), t('stage.breadcrumb.landscape', '横屏')];
  return (
    <>
      <RowSelect
        className="w-44"
        title={t('stage.device.preset_tooltip', '切换模拟设备预设')}
        menuMinWidth={230}
        value={devicePresetId}
        placeholder={deviceName(TEST_DEVICE_PRESETS[0])}
        options={TEST_DEVICE_PRESETS.map((device) => ({ value: device.id, label: deviceName(device) }))}
        onChange={setDevicePresetId}
      />
      <StudioButton
        variant="ghost"
        size="compact"
        title={t('stage.breadcrumb.now_click', '当前为{now} ({deviceW}×{deviceH})，点击旋转为{next}', {
          now,
          deviceW,
          deviceH,
          next,
        })}
        onClick={toggleOrientation}
      >
        <RotateCw />
        {t('stage.breadcrumb.to', '转')}
        {next}
      </StudioButton>
    </>
  );
}

function TrialClocks() {
  const { t } = useLanguage();
  // Only the controller is selected here. The time itself comes through the subscription below, so
  // its ticks redraw this chip and not the whole bar.
  const transport = useStageSession((session) => session.transportController);
  const isOverFilm = useStageSession(({ bgMediaType }) => bgMediaType === 'video');
  // The snapshot is the rounded text, not the raw number. React compares snapshots, so the chip
  // renders again only when the shown tenth changes: 3.41 and 3.44 both give "3.4".
  // `subscribeActiveTime` is handed over detached from the controller, so it must work without
  // `this`.
  const elapsed = useSyncExternalStore(transport.subscribeActiveTime, () => transport.getActiveTime().toFixed(1));
  return (
    <span className="stage-chip tabular-nums" style={getSemanticBadgeStyle('ok')}>
      <Clock size={11} />
      {t('stage.breadcrumb.stage', '停留时长:')} {elapsed}s
      {isOverFilm && (
        <>
          {' '}
          {t('stage.breadcrumb.video', '| 画面:')} <PlayheadReadout source={transport} />
        </>
      )}
    </span>
  );
}

/** Shows which ending this is. In a preset, the author can switch to the other. */
function EndingKind({ target }: { target: StageTarget }) {
  const { t } = useLanguage();
  // A target without a variant counts as a failure ending. The layout actions use the same
  // default, so the kind shown here is the one whose stickers a restore builds.
  const { endingVariant = 'failure' } = target;
  const options = [
    {
      value: 'victory' as const,
      label: t('inspector.scene.victory_ending', '好结局'),
      icon: <Trophy size={12} className={endingVariant === 'victory' ? 'text-warn' : 'text-muted'} />,
    },
    {
      value: 'failure' as const,
      label: t('inspector.scene.failure_ending', '坏结局'),
      icon: <Skull size={12} className={endingVariant === 'failure' ? 'text-err' : 'text-muted'} />,
    },
  ];
  // Only a preset can change its variant here. The whole target is copied into the new
  // `stageContext`, so that the stage stays the same except for the variant.
  if (target.targetType === 'preset') {
    const show = (variant: EndingType) => setView({ stageContext: { ...target, endingVariant: variant } });
    return <SegmentedControl className="w-40 flex-none" options={options} value={endingVariant} onChange={show} />;
  }
  // The assertion holds as long as `options` has an entry for each variant. A further kind of
  // ending must be added there first, or this destructuring throws.
  const { icon, label } = options.find(({ value }) => value === endingVariant)!;
  return (
    <span className="stage-chip" title={t('stage.breadcrumb.ending_variant_locked', '结局类型在场景属性中修改')}>
      {icon}
      {label}
    </span>
  );
}
