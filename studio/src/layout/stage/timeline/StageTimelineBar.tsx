/*
 * Draws the strip below the stage, either as a single button with the current time or as a
 * resizable panel with a head and the scrubber. Whether it is collapsed is up to the caller, while
 * the height lives in local state and in stored text. The head reads the stage session and shows
 * either the controls for the upstream scene's anchor or a plain label with the duration. Edits to
 * the anchor go through methods of the session, so nothing is kept here but the height. The button
 * and the shortcut for splitting share one function.
 */
import { ChevronDown, ChevronUp, Clock, Pin, Scissors } from 'lucide-react';
import { type PointerEvent, useState, useSyncExternalStore } from 'react';
import { clamp, sceneLength, type UpstreamScene } from '#core';
import type { PloqScene } from '#schema';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { chordFromEvent, formatChord } from '#studio/state/shortcuts/chords.ts';
import { followPointer } from '../followPointer.ts';
import { useStageKeys } from '../keys.ts';
import { PlayheadReadout } from '../PlayheadReadout.tsx';
import { getStageSession, useStageSession } from '../session/session.ts';
import { isSplitting, splitSceneAtPlayhead, splitTimeOf } from './sceneSplit.ts';
import { TimelineScrubber, type TransportActions } from './TimelineScrubber.tsx';

/**
 * Compared as a whole string with the result of `chordFromEvent`, so it must keep that function's
 * spelling. The label on the button and in its title is derived from it and follows a change here.
 */
const SPLIT_CHORD = 'Primary+B';
const SPLIT_SHORTCUT = formatChord(SPLIT_CHORD);

const HEIGHT_KEY = 'hv_stage_timeline_height';
/**
 * In pixels. The limits hold for stored heights as well as for drags. The splitter's title spells
 * out 280 in its text, so a new `usual` needs new text there too.
 */
const HEIGHT = { least: 160, usual: 280, most: 520 };

/** The height that the author chose. Without one, the style sheet leaves the picture more room in a low window. */
function readHeight(): number | undefined {
  // Missing or unreadable text parses to NaN, which fails both comparisons and so gives undefined.
  // A stored number outside the limits is dropped, not clamped: '900' gives undefined and not 520.
  const stored = Number.parseInt(readStoredText(HEIGHT_KEY) ?? '', 10);
  return stored >= HEIGHT.least && stored <= HEIGHT.most ? stored : undefined;
}

/**
 * Fetches the session at the moment of the call, so this one function can serve both the button
 * and the shortcut without holding an old session state. `void` drops the result, so the callers
 * don't wait for the split.
 */
const split = () => void splitSceneAtPlayhead(getStageSession());

/** The strip under the monitor: the media under the stage, and when its stickers show. */
export function StageTimelineBar({
  isCollapsed,
  setIsCollapsed,
  ...actions
}: TransportActions & { isCollapsed: boolean; setIsCollapsed: (isCollapsed: boolean) => void }) {
  const { t } = useLanguage();
  const transport = useStageSession((session) => session.transportController);
  // The function is passed uncalled, so React reads the storage for the first render and not again
  // on each redraw.
  const [height, setHeight] = useState(readHeight);
  // Returns the action to run, or false if the chord differs or no scene is under the stage at
  // that moment. Like the other hooks it must stand above the early return for the collapsed
  // strip, which also keeps the shortcut registered while the strip is collapsed.
  useStageKeys((event) => chordFromEvent(event) === SPLIT_CHORD && !!getStageSession().sceneUnderStage && split, true);

  // Sets and stores a final height. Drags call this once at their end, so that storage isn't
  // written at every move. A double click on the splitter stores the usual height as a choice of
  // its own, which from then on takes the place of the style sheet's height.
  const keepHeight = (pixels: number) => {
    setHeight(pixels);
    storeText(HEIGHT_KEY, String(pixels));
  };
  function resize(press: PointerEvent): void {
    if (press.button !== 0) return;
    // In a low window the strip may be lower than chosen, so the drag starts from the shown height.
    const shown = press.currentTarget.parentElement!.offsetHeight;
    // Stays undefined until the first move, so a press without a drag stores nothing. After a move
    // it is at least 160, so the truthiness test in `end` can't mistake a real height for none.
    let dragged: number | undefined;
    followPointer(press, {
      // The strip grows as `dy` falls: from a shown height of 280, a `dy` of -50 gives 330, and
      // -400 would give 680 but is held at 520. The offset is subtracted from the height at the
      // press, not from the last one, so clamped moves leave no drift behind.
      move: (_dx, dy) => setHeight((dragged = clamp(Math.round(shown - dy), HEIGHT.least, HEIGHT.most))),
      end: () => dragged && keepHeight(dragged),
    });
  }

  if (isCollapsed) {
    return (
      <button
        type="button"
        className="timeline-collapsed"
        title={t('stage.timeline.show_timeline', '点击展开时间轴')}
        onClick={() => setIsCollapsed(false)}
      >
        <Clock size={12} />
        <span className="mr-auto">
          {t('stage.timeline.timeline_hidden', '时间轴已折叠 · 当前位置:')}{' '}
          <PlayheadReadout source={transport} digits={2} />
        </span>
        {t('stage.timeline.show_timeline_2', '展开时间轴')}
        <ChevronUp size={12} />
      </button>
    );
  }
  return (
    <div className="timeline" style={{ height }}>
      <div
        className="timeline-splitter"
        role="separator"
        title={t('stage.timeline.drag_resize_timeline', '双击恢复默认高度 (280px)，上下拖拽可自由缩放时间轴工作台')}
        onPointerDown={resize}
        onDoubleClick={() => keepHeight(HEIGHT.usual)}
      />
      <Header onCollapse={() => setIsCollapsed(true)} />
      <TimelineScrubber {...actions} />
    </div>
  );
}

/**
 * Shows the anchor's controls when there is an upstream scene, else the kind of stage and its
 * length. The key joins scene and handle, so another anchor mounts a new `UpstreamAnchor`, and no
 * half-typed number is carried over to it. Without a scene under the stage its duration is passed
 * as 0.
 */
function Header({ onCollapse }: { onCollapse: () => void }) {
  const { t } = useLanguage();
  const { mode, upstreamScene } = useStageSession((session) => session.bgContext);
  const duration = useStageSession((session) => session.duration);
  const scene = useStageSession((session) => session.sceneUnderStage);
  return (
    <div className="timeline-head">
      {upstreamScene ? (
        <UpstreamAnchor
          key={`${upstreamScene.sceneId} ${upstreamScene.handleId}`}
          anchor={upstreamScene}
          sceneDuration={(scene && sceneLength(scene)) ?? 0}
        />
      ) : (
        <span>
          {mode === 'interaction_video'
            ? t('stage.timeline.interactions_own_video', '交互专属待机视频')
            : t('stage.timeline.free_layout', '自由排版画幅')}{' '}
          {t('stage.timeline.length', '· 时长:')} {duration.toFixed(1)}s
        </span>
      )}
      <span className="ml-auto flex">
        {scene && <Razor scene={scene} />}
        <StudioButton
          variant="ghost"
          size="compact"
          title={t('stage.timeline.hide_timeline_larger', '折叠时间轴，获得更大视口')}
          aria-label={t('stage.timeline.hide_timeline', '折叠时间轴')}
          onClick={onCollapse}
        >
          <ChevronDown />
          {t('common.collapse', '收起')}
        </StudioButton>
      </span>
    </div>
  );
}

/**
 * Steps in seconds, each with its title. The step also serves as the button's React key and its
 * label, so no two may be equal. Positive steps get a plus sign, as in '+0.1s', while negative
 * ones bring their own.
 */
const nudges = (t: TranslateFn) =>
  [
    [-1, t('stage.timeline.second_back_scene', '将上游锚点后退 1 秒')],
    [-0.1, t('stage.timeline.seconds_back_scene', '将上游锚点后退 0.1 秒 (微调一帧)')],
    [0.1, t('stage.timeline.seconds_scene', '将上游锚点前进 0.1 秒 (微调一帧)')],
    [1, t('stage.timeline.second_scene', '将上游锚点前进 1 秒')],
  ] as const;

/** Edits the scene before the interaction: the time at which the story leaves it, and the loop there. */
function UpstreamAnchor({ anchor, sceneDuration }: { anchor: UpstreamScene; sceneDuration: number }) {
  const { t } = useLanguage();
  const candidates = useStageSession((session) => session.upstreamCandidates);
  // Null stands for the first candidate in both directions: the select shows that candidate's key
  // for null, and picking it stores null again. The default thus follows whichever scene comes
  // first in the list.
  const previewKey = useStageSession((session) => session.previewUpstreamKey);
  const { setPreviewUpstreamKey, updateUpstreamHandle } = getStageSession();
  // Passes the timestamp alone, for typed values and nudges alike, while `freezeLastFrame` names
  // the loop as well.
  const moveTo = (timestamp: number) => updateUpstreamHandle({ timestamp });
  /** Moves the exit to the scene's last frame. The loop is removed, since only this frame would be left for it. */
  const freezeLastFrame = () => updateUpstreamHandle({ timestamp: sceneDuration - 0.05, loopDuration: 0 });
  // A `sceneDuration` of 0 means that there is no length to go by. The time field then gets no
  // upper limit, since a `max` of 0 would admit nothing but 0, and the last-frame button is
  // disabled, as its time would be -0.05. With a length of 8 seconds that button moves the anchor
  // to 7.95.
  return (
    <>
      {candidates.length > 1 && (
        <RowSelect
          className="w-28"
          title={t(
            'stage.timeline.several_scenes_lead',
            '多个场景连入本交互：切换预览参考素材（仅影响编辑器预览，不改运行时取材）',
          )}
          value={previewKey ?? candidates[0]!.key}
          options={candidates.map(({ key, label }) => ({ value: key, label }))}
          onChange={(key) => setPreviewUpstreamKey(key === candidates[0]!.key ? null : key)}
        />
      )}
      <Pin size={11} className="flex-none text-accent" />
      {t('stage.timeline.scene', '上游场景锚点:')}
      <span className="max-w-32 truncate text-text" title={anchor.label}>
        {anchor.label}
      </span>
      <label
        title={t(
          'stage.timeline.second_scene_which',
          '直接输入上游触发/定格锚点时间 (秒)；超出场景时长会被钳制回场景尾帧内',
        )}
      >
        <DebouncedNumberField
          ariaLabel={t('stage.timeline.time_scene', '上游场景锚点')}
          value={anchor.timestamp}
          step={0.1}
          min={0}
          max={sceneDuration || undefined}
          onCommit={moveTo}
        />
        s
      </label>
      <span className="flex">
        {nudges(t).map(([step, title]) => (
          <StudioButton
            key={step}
            variant="ghost"
            size="compact"
            title={title}
            onClick={() => moveTo(anchor.timestamp + step)}
          >
            {step > 0 ? `+${step}` : step}s
          </StudioButton>
        ))}
        <StudioButton
          variant="ghost"
          size="compact"
          title={t(
            'stage.timeline.take_last_frame',
            '尾帧：将上游锚点跳到场景视频最后一帧（定格帧取尾帧用；同时把越界时间钳制回场景范围内）',
          )}
          disabled={sceneDuration <= 0}
          onClick={freezeLastFrame}
        >
          {t('stage.timeline.last_frame', '尾帧')}
        </StudioButton>
      </span>
      <label title={t('stage.timeline.seconds_scene_loop', '编辑切片循环时长 (0秒为定格一帧，>0秒为片段循环播放)')}>
        {t('stage.timeline.loop', '切片循环:')}
        <DebouncedNumberField
          ariaLabel={t('stage.timeline.loop_length', '切片循环')}
          value={anchor.loopDuration}
          step={0.5}
          min={0}
          onCommit={(loopDuration) => updateUpstreamHandle({ loopDuration })}
        />
        s {anchor.loopDuration === 0 && t('stage.timeline.still', '(定格帧)')}
      </label>
    </>
  );
}

function Razor({ scene }: { scene: PloqScene }) {
  const { t } = useLanguage();
  const transport = useStageSession((session) => session.transportController);
  // Null means that the scene can't be split at the playhead, which disables the button and
  // changes its title. The store is asked at every step of time, but React redraws only when the
  // returned value differs, so the button rests while the answer stays null.
  const time = useSyncExternalStore(transport.subscribeTime, () => splitTimeOf(getStageSession(), scene));
  // Kept apart from the time, so that the button stays disabled while a split is running even if
  // the playhead is at a valid place.
  const isBusy = useSignalStore(isSplitting);
  return (
    <StudioButton
      variant="ghost"
      size="compact"
      disabled={time === null || isBusy}
      title={
        time === null
          ? t('stage.timeline.move_playhead_into', '需在有效视频时长范围内切分')
          : t('stage.timeline.split_scene_two', '在游标处 ({seconds}s) 剃刀切分为两个分镜 ({shortcut})', {
              seconds: time.toFixed(2),
              shortcut: SPLIT_SHORTCUT,
            })
      }
      onClick={split}
    >
      <Scissors />
      {t('stage.timeline.split', '剃刀切片')} ({SPLIT_SHORTCUT})
    </StudioButton>
  );
}
