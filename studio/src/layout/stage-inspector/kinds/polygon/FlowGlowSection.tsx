/*
 * Shows the inspector section that edits a polygon's glow effect. The glow is read through a
 * fallback, so a polygon that never had one still gives the picker and the rows values to show.
 * The picker and each tuning control report a few changed fields to one function, which writes
 * them to the polygon's `glowEffect` through the `edit` it was handed. The section keeps no state
 * of its own, and the tuning rows exist only while the glow is enabled.
 */
import type { FlowGlowConfig } from '#schema';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { type Edit, editField } from '../../card/edits.ts';
import { Fold, Measure, Section } from '../../card/rows.tsx';
import { StageFlowGlowPicker } from './FlowGlowPicker.tsx';
import type { PolygonConfig } from './points.ts';

/**
 * Used whole for a polygon without a `glowEffect`. As `enabled` is false here, such a polygon
 * shows 'none' in the picker and no tuning rows.
 */
const DEFAULT_FLOW_GLOW_CONFIG: FlowGlowConfig = {
  enabled: false,
  effectType: 'laser_circuit',
  primaryColor: '#ffffff',
  secondaryColor: '#e5e5ea',
  strokeWidth: 2.5,
  glowRadius: 8,
  speed: 1.8,
  fillOpacity: 0.12,
};

/**
 * The fallback replaces a missing config as a whole and does not fill gaps in a partial one. The
 * same function serves the display and `editField`, so the first edit starts from the values that
 * were on view.
 */
const glowOf = ({ glowEffect }: PolygonConfig) => glowEffect ?? DEFAULT_FLOW_GLOW_CONFIG;

export function StageFlowGlowSection({ polygon, edit }: { polygon: PolygonConfig; edit: Edit<PolygonConfig> }) {
  const { t } = useLanguage();
  const glow = glowOf(polygon);
  // A changed glow differs from its preset, so the preset's id is removed.
  const change = (fields: Partial<FlowGlowConfig>) =>
    editField(edit, 'glowEffect', glowOf)({ ...fields, presetId: undefined });
  // 'none' is a value of the picker only and is never written as an `effectType`. Choosing it
  // sends just `enabled: false`, so the patch names neither the effect nor its tuning. Any other
  // id switches the glow on and sets the effect in one edit. The colour inputs fall back with
  // `||`, so an empty string gets the default colour too.
  return (
    <Section title={t('stage.inspector.group_flow_glow', '流光特效')}>
      <StageFlowGlowPicker
        value={glow.enabled ? glow.effectType : 'none'}
        config={glow}
        onSelect={(id) => change(id === 'none' ? { enabled: false } : { enabled: true, effectType: id })}
      />
      {glow.enabled && (
        <Fold title={t('stage.glow.advanced_tuning', '高级光效参数微调')}>
          <PropertyRow label={t('stage.glow.colors', '主/辅色彩')}>
            <span className="prop-measure">
              <ColorPickerInput
                value={glow.primaryColor || '#ffffff'}
                onChange={(primaryColor) => change({ primaryColor })}
              />
              <span className="unity-unit">{t('stage.kinds.main', '主色')}</span>
            </span>
            <span className="prop-measure">
              <ColorPickerInput
                value={glow.secondaryColor || '#e5e5ea'}
                onChange={(secondaryColor) => change({ secondaryColor })}
              />
              <span className="unity-unit">{t('stage.kinds.gradient', '渐变')}</span>
            </span>
          </PropertyRow>
          <PropertyRow label={t('stage.glow.stroke_and_speed', '粗细 / 流速')}>
            <Measure
              title={t('stage.kinds.line_width', '描边粗细 (px)')}
              unit="px"
              min={1}
              max={20}
              step={0.5}
              value={glow.strokeWidth}
              onCommit={(strokeWidth) => change({ strokeWidth })}
            />
            <Measure
              title={t('stage.kinds.speed_flow', '流转速度倍率')}
              unit={t('stage.kinds.text_5', 'x速')}
              min={0.2}
              max={5}
              step={0.1}
              value={glow.speed}
              onCommit={(speed) => change({ speed })}
            />
          </PropertyRow>
          <PropertyRow label={t('stage.glow.radius_fill', '光晕 / 填充')}>
            <Measure
              title={t('stage.kinds.glow_radius', '光晕半径 (px)')}
              unit="r"
              min={0}
              max={30}
              value={glow.glowRadius}
              onCommit={(glowRadius) => change({ glowRadius })}
            />
            <Measure
              title={t('stage.kinds.opacity_fill', '内部填充透明度 (0~1)')}
              unit={t('stage.kinds.fill', '透')}
              min={0}
              max={1}
              step={0.05}
              value={glow.fillOpacity}
              onCommit={(fillOpacity) => change({ fillOpacity })}
            />
          </PropertyRow>
        </Fold>
      )}
    </Section>
  );
}
