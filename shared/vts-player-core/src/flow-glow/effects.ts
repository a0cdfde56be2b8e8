/*
 * Lists the glow effects with a Chinese and an English name for display. The list is ordered, and
 * the flow-glow tests run once per entry, so a new effect is tested as soon as it is added.
 */
import type { FlowGlowConfig } from '#schema';

/**
 * Derived from the settings schema, so an id that the schema does not know fails to compile. The
 * compiler does not notice an effect that is missing from the list.
 */
export type FlowGlowEffectType = FlowGlowConfig['effectType'];

/** Every effect of a polygon's glow with its display names, in the order of the pickers. */
export const FLOW_GLOW_EFFECTS: readonly { id: FlowGlowEffectType; name: string; nameEn: string }[] = [
  { id: 'laser_circuit', name: '沿边彗星', nameEn: 'Edge comet' },
  { id: 'neon_pulse', name: '轮廓呼吸', nameEn: 'Contour breath' },
  { id: 'shimmer_sweep', name: '横向扫描', nameEn: 'Horizontal scan' },
  { id: 'orbit_particles', name: '闪烁星芒', nameEn: 'Vertex sparks' },
  { id: 'energy_shield', name: '向外扩散', nameEn: 'Expanding contours' },
  { id: 'inward_rings', name: '收缩环', nameEn: 'Imploding rings' },
  { id: 'vertical_scan', name: '纵向扫描', nameEn: 'Vertical scan' },
  { id: 'radar_fan', name: '旋转扇光', nameEn: 'Radar fan' },
  { id: 'outline_draw', name: '轮廓绘擦', nameEn: 'Draw and erase' },
  { id: 'alternating_edges', name: '交替边光', nameEn: 'Alternating edges' },
  { id: 'wave_curtain', name: '波动光幕', nameEn: 'Wave curtain' },
  { id: 'ripple_fill', name: '水面涟漪', nameEn: 'Ripple field' },
  { id: 'electric_arc', name: '电弧抖动', nameEn: 'Electric arcs' },
  { id: 'vertex_rays', name: '顶点光束', nameEn: 'Vertex rays' },
  { id: 'tile_wave', name: '晶格波动', nameEn: 'Lattice wave' },
];
