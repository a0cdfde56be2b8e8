/*
 * Shows the detected hardware and lets the user choose a performance mode or set single knobs. The
 * tables at the top hold the choices and their labels, and PerformanceSettings turns them into
 * rows, buttons and selects. It keeps no state of its own: values come from usePerfState, and
 * changes go through the setters of the profile module, after which the shared state brings the
 * new values back. The same content serves as a dialog or as a card of the settings window.
 */
import { Cpu, Gauge, HardDrive, type LucideIcon, Monitor, RotateCcw } from 'lucide-react';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { SettingsGroup } from '#studio/components/settings-frame/SettingsRows.tsx';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import {
  type HardwareDimensions,
  type PerfKnobs,
  type PerfMode,
  usePerfState,
} from '#studio/state/performance/knobs.ts';
import { resetPerfProfile, setPerfKnob, setPerfMode } from '#studio/state/performance/profile.ts';

/**
 * The key is the last part of a translation key, which look completes. The Chinese text is the
 * default passed along with it.
 */
type Label = readonly [key: string, chinese: string];

/**
 * The buttons appear in this order. Custom can be chosen directly, and it also becomes the mode
 * when a knob is changed.
 */
const MODES: readonly { mode: PerfMode; label: Label }[] = [
  { mode: 'auto', label: ['mode_auto', '自动（推荐）'] },
  { mode: 'quality', label: ['mode_quality', '流畅优先'] },
  { mode: 'balanced', label: ['mode_balanced', '均衡'] },
  { mode: 'eco', label: ['mode_eco', '低耗'] },
  { mode: 'custom', label: ['mode_custom', '自定义'] },
];

/**
 * The Record types of these three tables require a label for each class, so a class added to
 * HardwareDimensions does not compile until it is named here.
 */
const GPU_CLASSES: Record<HardwareDimensions['gpuClass'], Label> = {
  dedicated: ['gpu_dedicated', '独立显卡'],
  integrated: ['gpu_integrated', '核芯显卡'],
  software: ['gpu_software', '软件渲染'],
};
const CPU_CLASSES: Record<HardwareDimensions['cpuClass'], Label> = {
  strong: ['cpu_strong', '充沛'],
  normal: ['cpu_normal', '正常'],
  weak: ['cpu_weak', '偏弱'],
};
const RAM_CLASSES: Record<HardwareDimensions['ramClass'], Label> = {
  ample: ['ram_ample', '充足'],
  normal: ['ram_normal', '正常'],
  tight: ['ram_tight', '吃紧'],
};

/**
 * One select of the grid. The type does not tie the values to their knob, since value accepts that
 * of any knob, so check a new option against PerfKnobs by hand.
 */
interface KnobChoice {
  knob: keyof PerfKnobs;
  label: Label;
  /** The values to choose from. One without a label is shown as it is. */
  options: readonly { value: PerfKnobs[keyof PerfKnobs]; label?: Label }[];
}

/**
 * Both the knobs and their options are shown in this order. Options are told apart by their value
 * as text, so within one knob no two may read the same: a number 2 and a text "2" would clash.
 */
const KNOBS: readonly KnobChoice[] = [
  {
    knob: 'thumbnails',
    label: ['knob_thumbnails', '资源池缩略图'],
    options: [
      { value: 'off', label: ['opt_off', '关闭（类型图标）'] },
      { value: 'light', label: ['opt_light', '低清'] },
      { value: 'full', label: ['opt_full', '全量'] },
    ],
  },
  {
    knob: 'firstFrame',
    label: ['knob_first_frame', '蓝图节点首帧'],
    options: [
      { value: 'off', label: ['opt_off_plain', '关闭'] },
      { value: 'hover', label: ['opt_hover', '悬停时解码'] },
      { value: 'mount', label: ['opt_mount', '挂载即解码'] },
    ],
  },
  {
    knob: 'hoverPreview',
    label: ['knob_hover_preview', '资源池悬停预览'],
    options: [
      { value: 'off', label: ['opt_off_plain', '关闭'] },
      { value: 'static', label: ['opt_static', '静态（不播视频）'] },
      { value: 'video', label: ['opt_video', '视频自动播'] },
    ],
  },
  {
    knob: 'flowGlowPreview',
    label: ['knob_flow_preview', '流光特效选择器预览'],
    options: [
      { value: 'off', label: ['opt_flow_off', '静止帧（不播放）'] },
      { value: 'hover', label: ['opt_flow_hover', '悬停时播放'] },
      { value: 'auto', label: ['opt_flow_auto', '可见即自动播放'] },
    ],
  },
  {
    knob: 'saveDelayMs',
    label: ['knob_save_delay', '自动保存节奏'],
    options: [
      { value: 2000, label: ['opt_fast', '快（2 秒）'] },
      { value: 3000, label: ['opt_normal3', '标准（3 秒）'] },
      { value: 5000, label: ['opt_relaxed', '宽松（5 秒）'] },
      { value: 8000, label: ['opt_saving', '省力（8 秒）'] },
    ],
  },
  {
    knob: 'cloudDownloadConcurrency',
    label: ['knob_cloud_download', '云素材下载并发'],
    options: [{ value: 1 }, { value: 2 }, { value: 3 }, { value: 5 }],
  },
  {
    knob: 'transcodeThreads',
    label: ['knob_transcode_threads', '软件转码线程上限'],
    options: [{ value: 0, label: ['opt_auto_threads', '自动'] }, { value: 2 }, { value: 4 }, { value: 8 }],
  },
];

/**
 * Translates a label of this page: ['gpu_software', '软件渲染'] is looked up as
 * settings.performance.gpu_software.
 */
const look = (t: TranslateFn, [key, chinese]: Label): string => t(`settings.performance.${key}`, chinese);

export function PerformanceSettingsDialog({
  open = false,
  embedded = false,
  onCancel,
}: {
  open?: boolean;
  /** Shows a card of the settings window instead of a dialog of its own. */
  embedded?: boolean;
  onCancel: () => void;
}) {
  // Stands above the early return because hooks must run in the same order on each render.
  const { t } = useLanguage();
  // An embedded card is shown whatever open says.
  if (!open && !embedded) return null;
  const title = look(t, ['title', '性能配置']);
  const description = look(t, [
    'desc',
    '按硬件自动选择默认档位，可随时手动覆盖。GPU 决定解码类负载，CPU 决定保存与转码节奏，内存决定缓存容量。',
  ]);
  if (!embedded) {
    return (
      <DialogWindow title={title} icon={<Gauge />} width={560} height="fit-content" onClose={onCancel}>
        <p className="mb-4 text-muted">{description}</p>
        <PerformanceSettings />
      </DialogWindow>
    );
  }
  return (
    <section aria-label={title}>
      <h2 className="flex items-center gap-2 text-lg font-medium">
        <Gauge size={16} />
        {title}
      </h2>
      <p className="mt-1 mb-5 text-muted">{description}</p>
      <PerformanceSettings />
    </section>
  );
}

/**
 * Being a component of its own, it subscribes to the performance state only while the dialog or
 * card is shown.
 */
function PerformanceSettings() {
  const { t } = useLanguage();
  // dims is null until the hardware is known. The graphics row then says that it is being probed,
  // and the other values and all tags fall back to a dash. hasCustomKnobs is separate from the
  // mode, so the button that clears the custom values can also show in a mode other than custom.
  const { dims, mode, knobs, hasCustomKnobs } = usePerfState();
  return (
    <>
      <SettingsGroup>
        <HardwareRow
          icon={Monitor}
          label={look(t, ['hw_gpu', '显卡'])}
          value={dims ? `${dims.gpuModel} · ${dims.vramMb}MB` : look(t, ['hw_probing', '探测中…'])}
          tag={dims && look(t, GPU_CLASSES[dims.gpuClass])}
        />
        <HardwareRow
          icon={Cpu}
          label={look(t, ['hw_cpu', '处理器'])}
          value={dims && t('settings.performance.hw_cores', '{n} 逻辑核心', { n: dims.cpuCores })}
          tag={dims && look(t, CPU_CLASSES[dims.cpuClass])}
        />
        <HardwareRow
          icon={HardDrive}
          label={look(t, ['hw_ram', '内存'])}
          value={dims && `${dims.ramGb} GB`}
          tag={dims && look(t, RAM_CLASSES[dims.ramClass])}
        />
      </SettingsGroup>

      <h3 className="mb-2 text-xs font-medium text-muted">{look(t, ['mode_label', '配置档位'])}</h3>
      <div className="mb-6 flex flex-wrap gap-2">
        {MODES.map((choice) => (
          <StudioButton
            key={choice.mode}
            className="rounded-full"
            variant={choice.mode === mode ? 'primary' : 'secondary'}
            aria-pressed={choice.mode === mode}
            onClick={() => setPerfMode(choice.mode)}
          >
            {look(t, choice.label)}
          </StudioButton>
        ))}
      </div>

      <div className="grid grid-cols-2 gap-x-4 gap-y-3">
        {KNOBS.map(({ knob, label, options }) => (
          <KnobSelect
            key={knob}
            label={look(t, label)}
            value={String(knobs[knob])}
            options={options.map((option) => ({
              value: String(option.value),
              label: option.label ? look(t, option.label) : String(option.value),
            }))}
            onChange={(text) => {
              // The select deals in texts, so the original value is looked up again to keep its
              // type: "8000" leads back to the number 8000 for saveDelayMs.
              const chosen = options.find(({ value }) => String(value) === text);
              // Tests the option and not its value, since 0 is a valid choice for
              // transcodeThreads.
              if (chosen) setPerfKnob(knob, chosen.value);
            }}
          />
        ))}
      </div>

      <p className="mt-4 text-xs text-faint">
        {look(t, [
          'autosave_note',
          '自动保存在任何档位都保持开启（数据安全底线），性能档位只调节奏与解码负载，绝不丢保存。',
        ])}
      </p>
      {hasCustomKnobs && (
        <div className="mt-3 flex justify-end">
          <StudioButton title={look(t, ['clear_custom_hint', '丢弃手调参数并回到自动档'])} onClick={resetPerfProfile}>
            <RotateCcw />
            {look(t, ['clear_custom', '清除自定义设置'])}
          </StudioButton>
        </div>
      )}
    </>
  );
}

/**
 * One line of the hardware list. A long value is cut off on screen, so its full text is repeated
 * as the tooltip.
 */
function HardwareRow({
  icon: Icon,
  label,
  value,
  tag,
}: {
  icon: LucideIcon;
  label: string;
  /**
   * Null means not known yet and is shown as a dash, without a tooltip.
   */
  value: string | null;
  tag: string | null;
}) {
  return (
    <div className="flex items-center gap-3 px-4 py-2.5">
      <Icon size={14} className="flex-none text-muted" />
      <span className="w-16 flex-none text-muted">{label}</span>
      <span className="min-w-0 flex-1 truncate" title={value ?? undefined}>
        {value ?? '-'}
      </span>
      <span className="flex-none rounded-sm bg-hover px-1.5 py-px text-2xs text-muted">{tag ?? '-'}</span>
    </div>
  );
}

/**
 * The visible caption is a plain span with no link to the control, so the label is passed on as
 * ariaLabel too. Without it the select would lose the name by which assistive technology and the
 * tests find it.
 */
function KnobSelect({
  label,
  value,
  options,
  onChange,
}: {
  label: string;
  value: string;
  /**
   * Already translated, with the values turned into text.
   */
  options: readonly { value: string; label: string }[];
  onChange: (value: string) => void;
}) {
  return (
    <div className="flex flex-col gap-1">
      <span className="text-xs text-muted">{label}</span>
      <RowSelect ariaLabel={label} className="h-control!" value={value} options={options} onChange={onChange} />
    </div>
  );
}
