/*
 * Edits the effects of a node, one row for each moment offered. A row reads its clip from the fx
 * record, and a choice builds a new record that goes to onUpdate; nothing is kept here, so the
 * change shows once the parent passes the new record back. Rows whose moment can't occur are
 * disabled and explain what is needed first.
 */
import { isContinuousPreset, listCinematicPresets } from '#core';
import type { CinematicFx, CinematicIntensity, CinematicPreset } from '#schema';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { withoutField } from '#studio/state/edits/records.ts';
import { PresetChipRow } from '../declarative/controls/PresetChipRow.tsx';

/** A moment of a node at which an effect can play. */
export type FxSlot = keyof CinematicFx;

/** Dictionary key and Chinese text. */
type Label = readonly [key: string, text: string];

/**
 * The order of the keys is also the default order of the rows, because ALL_SLOTS is read from this
 * record. The Record type makes the compiler ask for a label when a moment is added to the schema.
 */
const SLOT_LABELS: Readonly<Record<FxSlot, Label>> = {
  enter: ['inspector.fx.slot_enter', '进入时'],
  idle: ['inspector.fx.slot_idle', '等待中'],
  listening: ['inspector.fx.slot_listening', '处理输入时'],
  urgency: ['inspector.fx.slot_urgency', '倒计时末段'],
  hit: ['inspector.fx.slot_hit', '确认选项'],
  exit: ['inspector.fx.slot_exit', '离开时'],
};

const PRESET_LABELS: Readonly<Record<CinematicPreset, Label>> = {
  none: ['inspector.fx.preset_none', '无效果'],
  fade: ['inspector.fx.preset_fade', '淡入淡出'],
  dipBlack: ['inspector.fx.preset_dip_black', '瞬黑切镜'],
  flash: ['inspector.fx.preset_flash', '闪光'],
  shake: ['inspector.fx.preset_shake', '画面抖动'],
  blurScrim: ['inspector.fx.preset_blur_scrim', '背景失焦'],
  vignette: ['inspector.fx.preset_vignette', '电影暗角'],
  grain: ['inspector.fx.preset_grain', '胶片颗粒'],
  desaturate: ['inspector.fx.preset_desaturate', '降饱和'],
  heartbeat: ['inspector.fx.preset_heartbeat', '呼吸心跳'],
};

const INTENSITY_LABELS: Readonly<Record<CinematicIntensity, Label>> = {
  s: ['inspector.fx.intensity_s', '轻'],
  m: ['inspector.fx.intensity_m', '中'],
  l: ['inspector.fx.intensity_l', '强'],
};

const ALL_SLOTS = Object.keys(SLOT_LABELS) as FxSlot[];
/**
 * Gives the chips in the order s, m, l, as the labels above are written.
 */
const INTENSITIES = Object.keys(INTENSITY_LABELS) as CinematicIntensity[];

/** Moments that pass at once, so lasting effects aren't offered there. */
const ONE_SHOT_SLOTS: ReadonlySet<FxSlot> = new Set<FxSlot>(['enter', 'hit', 'exit']);

/** Sets an effect, or removes it. A new effect keeps the intensity, but not the length chosen for the old one. */
function withFxPreset(fx: CinematicFx, slot: FxSlot, preset: CinematicPreset): CinematicFx {
  // The key is removed rather than stored as 'none', so a moment without an effect has no entry.
  if (preset === 'none') return withoutField(fx, slot);
  // Changing { preset: 'fade', intensity: 'l' } to 'shake' gives { preset: 'shake', intensity: 'l'
  // }. A moment that had no effect starts at 'm'.
  return { ...fx, [slot]: { preset, intensity: fx[slot]?.intensity ?? 'm' } };
}

export interface CinematicFxEditorProps {
  fx: CinematicFx;
  onUpdate: (fx: CinematicFx) => void;
  slots?: readonly FxSlot[];
  hasCountdown?: boolean;
  /** Whether options with unmet conditions are shown. */
  hitReachable?: boolean;
  /**
   * False unless the caller says otherwise, which leaves the 'listening' row disabled, whereas the
   * two flags above default to true.
   */
  hasInputLayer?: boolean;
}

export function CinematicFxEditor({
  fx,
  onUpdate,
  slots = ALL_SLOTS,
  hasCountdown = true,
  hitReachable = true,
  hasInputLayer = false,
}: CinematicFxEditorProps) {
  const { t } = useLanguage();
  // Returns the translated reason why a moment can't occur, or undefined when it can. Only
  // 'urgency' and 'listening' have such a condition.
  const obstacleOf = (slot: FxSlot): string | undefined => {
    if (slot === 'urgency' && !hasCountdown) {
      return t('inspector.fx.urgency_needs_countdown', '需先把超时时间设为大于 0 秒');
    }
    if (slot === 'listening' && !hasInputLayer) {
      return t('inspector.fx.listening_needs_input', '需先挂载可处理输入的交互层');
    }
    return undefined;
  };
  return slots.map((slot) => {
    const clip = fx[slot];
    const preset = clip?.preset ?? 'none';
    const label = t(...SLOT_LABELS[slot]);
    const obstacle = obstacleOf(slot);
    // The hint is about an effect already chosen, so it stays away while the row says 'none'.
    // Unlike an obstacle, it leaves the row usable.
    const isRare = slot === 'hit' && !hitReachable && preset !== 'none';
    const rareness = t(
      'inspector.fx.hit_hidden_hint',
      '当前排版会隐藏未解锁选项，玩家点不到失败分支，此效果仅在确认可选分支时出现',
    );
    // For 'enter', 'hit' and 'exit' the continuous presets are left out; the other moments get the
    // full list. 'none' is put in front when the options are built.
    const presets = listCinematicPresets().filter((id) => !ONE_SHOT_SLOTS.has(slot) || !isContinuousPreset(id));
    // An obstacle takes precedence over the hint and hides the intensity chips, but the stored
    // clip stays and its preset is still shown. Picking an intensity spreads the old clip, so its
    // other fields survive, unlike after a change of preset.
    return (
      <PropertyRow key={slot} label={label} help={obstacle ?? (isRare ? rareness : undefined)}>
        <RowSelect<CinematicPreset>
          ariaLabel={label}
          value={preset}
          options={['none' as const, ...presets].map((value) => ({ value, label: t(...PRESET_LABELS[value]) }))}
          onChange={(picked) => onUpdate(withFxPreset(fx, slot, picked))}
          disabled={obstacle !== undefined}
          title={obstacle}
        />
        {clip && preset !== 'none' && !obstacle && (
          <PresetChipRow
            options={INTENSITIES.map((value) => ({ value, label: t(...INTENSITY_LABELS[value]) }))}
            isActive={(intensity) => intensity === (clip.intensity ?? 'm')}
            onSelect={(intensity) => onUpdate({ ...fx, [slot]: { ...clip, intensity } })}
          />
        )}
      </PropertyRow>
    );
  });
}
