// What the inspectors of stickers offer at a click, and the small rules that several of them share.
import { FLOW_GLOW_EFFECTS } from '#core';
import type { FlowGlowConfig } from '#schema';

// Borders that keep their corners when a picture is stretched

export const NINE_SLICE_SIDES = ['top', 'right', 'bottom', 'left'] as const;

/** In pixels of the source picture. */
export const NINE_SLICE_MAX = 500;
export const DEFAULT_NINE_SLICE = { top: 12, right: 12, bottom: 12, left: 12 } as const;

export function clampNineSliceInset(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return 0;
  return Math.min(NINE_SLICE_MAX, Math.max(0, Math.round(value)));
}

// Outlines that glow

export const DEFAULT_FLOW_GLOW_CONFIG: FlowGlowConfig = {
  enabled: false,
  effectType: 'laser_circuit',
  primaryColor: '#ffffff',
  secondaryColor: '#e5e5ea',
  strokeWidth: 2.5,
  glowRadius: 8,
  speed: 1.8,
  fillOpacity: 0.12,
};

export const FLOW_GLOW_PRESET_CAPSULES = FLOW_GLOW_EFFECTS.map((effect) => ({ ...effect, effectType: effect.id }));

/** The next one that can be seen, going round; -1 when none can. */
export function nextVisibleIndex(order: readonly string[], visible: ReadonlySet<string>, start: number): number {
  const count = order.length;
  for (let step = 0; step < count; step += 1) {
    const index = (((start + step) % count) + count) % count;
    if (visible.has(order[index]!)) return index;
  }
  return -1;
}

// Shapes and formats

export const PRESET_SHAPES = [
  { id: 'square', label: '正方形' },
  { id: 'triangle', label: '三角形' },
  { id: 'diamond', label: '菱形' },
  { id: 'pentagon', label: '五边形' },
  { id: 'hexagon', label: '六边形' },
  { id: 'trapezoid', label: '梯形' },
] as const;

export const PRESET_RATIOS = [
  { id: '9:19.5', description: '现代手机全面屏竖屏' },
  { id: '16:9', description: '横屏标准宽屏 (1920×1080)' },
  { id: '9:16', description: '竖屏短剧/短视频 (1080×1920)' },
  { id: '4:3', description: '传统经典画幅 (1440×1080)' },
  { id: '3:4', description: '经典竖幅' },
  { id: '1:1', description: '正方形画幅 (1080×1080)' },
  { id: '21:9', description: '宽银幕电影画幅' },
  { id: '19.5:9', description: '现代手机全面屏' },
].map((ratio) => ({ ...ratio, label: ratio.id }));

export const ORIENTATION_PRESETS = [
  { label: '0° 标准', degrees: 0 },
  { label: '90° 翻转', degrees: 90 },
  { label: '180° 倒转', degrees: 180 },
  { label: '270° 侧转', degrees: 270 },
] as const;

// Variables

/** The key under which a binding finds its variable among those that a picker offers. */
export function bindingCandidateKey(sourceType: string | undefined, name: string): string {
  if (/^(global|local):/.test(name)) return name;
  return `${sourceType === 'local_var' ? 'local' : 'global'}:${name}`;
}
