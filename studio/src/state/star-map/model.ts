/** The star map's look as its pane edits it, and presets for the look. */
import { type PloqButtonConfig, PloqButtonConfigSchema } from '#schema';

/** Leaves out the size of the star map's button and the older field of the direction: the pane edits neither. */
export type StarMapConfigModel = Omit<PloqButtonConfig, 'width' | 'height' | 'orientation'>;

/**
 * A look that can be applied in one step. `patch` has the type of the classic look, so each preset
 * must set all the same fields, and none of an earlier preset's values remain when another is
 * applied.
 */
export interface StarMapPreset {
  id: 'classic' | 'minimal' | 'film' | 'neon';
  label: string;
  labelKey: string;
  /**
   * The second colour equals the active node border and the third the background. The first equals
   * the node border, except in the classic preset, where it is an opaque grey and the border a
   * translucent white.
   */
  swatch: readonly [string, string, string];
  patch: typeof CLASSIC;
}

/**
 * Used in three ways: as a preset, as the defaults for missing fields in buildStarMapConfigModel,
 * and as the list of fields that matchPreset compares. A field added here must be added to the
 * other presets, and from then on counts in the match.
 */
const CLASSIC = {
  nodeBorderColor: 'rgba(255, 255, 255, 0.2)',
  nodeActiveBorderColor: '#ffffff',
  nodeBorderWidth: 2,
  nodeLabelColor: '#ffffff',
  nodeShadowEnabled: true,
  nodeShadowBlur: 16,
  nodeShadowSpread: 0,
  nodeShadowOffsetX: 0,
  nodeShadowOffsetY: 4,
  nodeShadowColor: 'rgba(0,0,0,0.4)',
  nodeActiveShadowColor: 'rgba(255, 255, 255, 0.25)',
  lineWidth: 2,
  lineColor: 'rgba(255, 255, 255, 0.2)',
  lineActiveColor: '#ffffff',
  lineType: 'straight' as PloqButtonConfig['lineType'],
  dotBorderColor: 'rgba(255, 255, 255, 0.25)',
  dotActiveBorderColor: '#ffffff',
  dotBorderWidth: 2,
  dotBorderRadius: 9,
  progressColor: '#ffffff',
  bgColor: '#121214',
  chapterCoverTextColor: '#ffffff',
};

/**
 * matchPreset takes the first match, so of two equal looks the earlier would be reported.
 */
export const STARMAP_PRESETS: readonly StarMapPreset[] = [
  {
    id: 'classic',
    label: '极简黑白',
    labelKey: 'left_sidebar.starmap.preset_classic',
    swatch: ['#8e8e93', '#ffffff', '#121214'],
    patch: CLASSIC,
  },
  {
    id: 'minimal',
    label: '极简线框',
    labelKey: 'left_sidebar.starmap.preset_minimal',
    swatch: ['#64748b', '#e2e8f0', '#0b0b0d'],
    patch: {
      nodeBorderColor: '#64748b',
      nodeActiveBorderColor: '#e2e8f0',
      nodeBorderWidth: 1,
      nodeLabelColor: '#cbd5e1',
      nodeShadowEnabled: false,
      nodeShadowBlur: 0,
      nodeShadowSpread: 0,
      nodeShadowOffsetX: 0,
      nodeShadowOffsetY: 0,
      nodeShadowColor: 'rgba(0,0,0,0)',
      nodeActiveShadowColor: 'rgba(0,0,0,0)',
      lineWidth: 1,
      lineColor: '#334155',
      lineActiveColor: '#94a3b8',
      lineType: 'orthogonal',
      dotBorderColor: '#334155',
      dotActiveBorderColor: '#e2e8f0',
      dotBorderWidth: 1,
      dotBorderRadius: 9,
      progressColor: '#94a3b8',
      bgColor: '#0b0b0d',
      chapterCoverTextColor: '#e2e8f0',
    },
  },
  {
    id: 'film',
    label: '胶片暖调',
    labelKey: 'left_sidebar.starmap.preset_film',
    swatch: ['#b45309', '#f59e0b', '#1c1410'],
    patch: {
      nodeBorderColor: '#b45309',
      nodeActiveBorderColor: '#f59e0b',
      nodeBorderWidth: 2,
      nodeLabelColor: '#fef3c7',
      nodeShadowEnabled: true,
      nodeShadowBlur: 24,
      nodeShadowSpread: 2,
      nodeShadowOffsetX: 0,
      nodeShadowOffsetY: 6,
      nodeShadowColor: 'rgba(0,0,0,0.55)',
      nodeActiveShadowColor: 'rgba(245, 158, 11, 0.35)',
      lineWidth: 2,
      lineColor: '#78716c',
      lineActiveColor: '#f59e0b',
      lineType: 'curve',
      dotBorderColor: '#78716c',
      dotActiveBorderColor: '#f59e0b',
      dotBorderWidth: 2,
      dotBorderRadius: 9,
      progressColor: '#f59e0b',
      bgColor: '#1c1410',
      chapterCoverTextColor: '#fef3c7',
    },
  },
  {
    id: 'neon',
    label: '霓虹赛博',
    labelKey: 'left_sidebar.starmap.preset_neon',
    swatch: ['#d946ef', '#22d3ee', '#05010f'],
    patch: {
      nodeBorderColor: '#d946ef',
      nodeActiveBorderColor: '#22d3ee',
      nodeBorderWidth: 2,
      nodeLabelColor: '#f5d0fe',
      nodeShadowEnabled: true,
      nodeShadowBlur: 28,
      nodeShadowSpread: 1,
      nodeShadowOffsetX: 0,
      nodeShadowOffsetY: 0,
      nodeShadowColor: 'rgba(217, 70, 239, 0.45)',
      nodeActiveShadowColor: 'rgba(34, 211, 238, 0.55)',
      lineWidth: 2,
      lineColor: '#4c1d95',
      lineActiveColor: '#22d3ee',
      lineType: 'curve',
      dotBorderColor: '#4c1d95',
      dotActiveBorderColor: '#22d3ee',
      dotBorderWidth: 2,
      dotBorderRadius: 9,
      progressColor: '#22d3ee',
      bgColor: '#05010f',
      chapterCoverTextColor: '#f5d0fe',
    },
  },
];

/** Completes the stored look. Missing fields get the classic look, which differs from the file format's defaults. */
export function buildStarMapConfigModel(stored?: Partial<PloqButtonConfig> | null): StarMapConfigModel {
  // Parsing an empty object gives the format's defaults. The three fields are taken out here, so
  // they can't get into the model from the stored look either.
  const { width: _width, height: _height, orientation: _orientation, ...format } = PloqButtonConfigSchema.parse({});
  // Later members win: the classic look over the format's defaults, then the name and volume.
  const defaults = { ...format, ...CLASSIC, name: '探索进度', bgVideoVolume: 50 };
  const names = Object.keys(defaults) as (keyof StarMapConfigModel)[];
  // Goes by the names of the defaults, so other stored fields are dropped. `??` replaces only null
  // and undefined: a stored blur of 0 stays 0, and false stays false.
  const model = Object.fromEntries(names.map((name) => [name, stored?.[name] ?? defaults[name]])) as StarMapConfigModel;
  // The model is visible whatever was stored. The presentation is merged field by field, so a
  // stored one with just a direction keeps the other defaults; a list or map in it is replaced
  // whole.
  return { ...model, visible: true, presentation: { ...format.presentation, ...stored?.presentation } };
}

/** Finds the preset that the look equals. Colours are compared as text, so another spelling doesn't match. */
export function matchPreset(model: StarMapConfigModel): StarMapPreset['id'] | undefined {
  const names = Object.keys(CLASSIC) as (keyof typeof CLASSIC)[];
  // Only the fields of a preset count, so the name or the chart's layout makes no difference,
  // while one changed value, such as a line width of 3, gives undefined.
  return STARMAP_PRESETS.find(({ patch }) => names.every((name) => model[name] === patch[name]))?.id;
}
