/*
 * Renders an inspector card for each handle it is given, with fields for the exit's time, its
 * loop, the loop's volume and its label. The cards keep no state of their own here: values come
 * from the handle, and edits go up through onUpdateHandle as a function of the latest exit. Time
 * and loop edits run through withTriggerTime and withLoopDuration, which return both fields
 * together so that the loop still ends within the scene. Volume and label edits patch one field
 * and ignore the latest exit.
 */
import type { PloqHandle } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { UnityDurationInput } from '#studio/components/inputs/UnityDurationInput.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { PresetChipRow } from '../declarative/controls/PresetChipRow.tsx';
import { roundTime, withLoopDuration, withTriggerTime } from './timelineHandles.ts';

/** Computes changes from the latest exit, since its time and its loop limit each other. */
type ChangeHandle = (latest: PloqHandle) => Partial<PloqHandle>;

export interface TimelineHandleListProps {
  handles: readonly PloqHandle[];
  duration: number;
  /**
   * The change is a function: the receiver calls it with the exit as it is at that moment and
   * merges the partial result into it.
   */
  onUpdateHandle: (handleId: string, change: ChangeHandle) => void;
  onRemoveHandle: (handleId: string) => void;
}

export function TimelineHandleList({ handles, duration, onUpdateHandle, onRemoveHandle }: TimelineHandleListProps) {
  return handles.map((handle, index) => (
    <TimelineHandleEditor
      key={handle.id}
      {...{ handle, index, duration }}
      onUpdate={(change) => onUpdateHandle(handle.id, change)}
      onRemove={() => onRemoveHandle(handle.id)}
    />
  ));
}

interface TimelineHandleEditorProps {
  handle: PloqHandle;
  index: number;
  /** The scene's length in seconds. */
  duration: number;
  onUpdate: (change: ChangeHandle) => void;
  onRemove: () => void;
}

/** A point of the scene's video from which the story can go on. */
function TimelineHandleEditor({ handle, index, duration, onUpdate, onRemove }: TimelineHandleEditorProps) {
  const { t } = useLanguage();
  // Rounded like the exit's own times, so that the end preset, the fields' maximum and the limit
  // passed to both setters agree.
  const end = roundTime(duration);
  const time = roundTime(handle.timestamp);
  const loop = roundTime(handle.loopDuration);
  // Moving an exit later can shorten its loop: in a 10 s scene, an exit at 2 with a loop of 4
  // keeps a loop of 2 when moved to 8.
  const setTime = (seconds: number) => onUpdate((latest) => withTriggerTime(latest, seconds, end));
  // A longer loop can pull the exit back instead: at 8 in a 10 s scene, a loop of 5 puts the exit
  // at 5.
  const setLoop = (seconds: number) => onUpdate((latest) => withLoopDuration(latest, seconds, end));
  const seconds = t('common.unit_seconds', '秒');
  // The number follows the position in the list, so it can change when an earlier exit is removed,
  // while the stored label stays.
  const title = t('inspector.scene.timeline_title', '中途触发 #{n}', { n: index + 1 });
  const labels = {
    time: t('inspector.scene.trigger_time_label', '触发时间'),
    loop: t('inspector.scene.loop_duration_label', '循环时间'),
    volume: t('inspector.scene.loop_volume_label', '循环音量'),
    name: t('inspector.scene.handle_label_label', '标识标签'),
  };
  // The label is added in brackets where it differs from the numbered title. The loop presets are
  // capped at the scene's length, so in a 2 s scene both the 3 and the 5 preset give 2.
  return (
    <UnityComponent
      title={`${title} · ${time}s${handle.label && handle.label !== title ? ` (${handle.label})` : ''}`}
      help={t(
        'inspector.component_help.timeline',
        '触发时间：视频播到该时刻时进入下游节点（播完后的跳转由系统自动处理，无需添加）。\n循环时间：0 为不循环；大于 0 时，反复播放触发点后的片段。\n循环音量：仅在循环时生效。\n调整任一时间，系统会自动保证片段不超出场景时长。',
      )}
      onRemove={onRemove}
      defaultCollapsed={index > 0}
    >
      <PropertyRow label={labels.time}>
        <PresetChipRow
          options={[
            { key: 'start', label: t('inspector.scene.trigger_start', '片头'), value: 0 },
            { key: 'middle', label: t('inspector.scene.trigger_middle', '中点'), value: roundTime(end / 2) },
            { key: 'end', label: t('inspector.scene.trigger_end', '片尾'), value: end },
          ]}
          isActive={(preset) => isSameTime(preset, time)}
          onSelect={setTime}
        />
        <UnityDurationInput value={time} min={0} max={end} unit={seconds} onChange={setTime} />
      </PropertyRow>
      <PropertyRow label={labels.loop}>
        <PresetChipRow
          options={[
            { key: 'none', label: t('inspector.scene.loop_none', '不循环'), value: 0 },
            { key: '3', label: `3${seconds}`, value: Math.min(3, end) },
            { key: '5', label: `5${seconds}`, value: Math.min(5, end) },
          ]}
          isActive={(preset) => isSameTime(preset, loop)}
          onSelect={setLoop}
        />
        <UnityDurationInput value={loop} min={0} max={end} unit={seconds} onChange={setLoop} />
      </PropertyRow>
      <PropertyRow label={labels.volume}>
        <SliderInput
          value={handle.loopVolume ?? 0}
          onChange={(loopVolume) => onUpdate(() => ({ loopVolume }))}
          unit="%"
          showInput={false}
          title={labels.volume}
          disabled={!handle.loopDuration}
        />
      </PropertyRow>
      <PropertyRow label={labels.name}>
        <DebouncedTextField
          value={handle.label}
          onCommit={(label) => onUpdate(() => ({ label }))}
          placeholder={t('inspector.scene.handle_label_placeholder', '例如: 跳转选项')}
          ariaLabel={labels.name}
        />
      </PropertyRow>
    </UnityComponent>
  );
}

/**
 * The tolerance absorbs floating-point noise yet is smaller than the 0.01 step of rounded times,
 * so 3.14 and 3.15 stay different.
 */
const isSameTime = (a: number, b: number) => Math.abs(a - b) < 0.001;
