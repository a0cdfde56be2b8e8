/** How the author has videos compressed. Web exports, submissions and batch conversions use the last choice again. */
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { openSettings } from '../files/settingsFile.ts';

export interface CustomRecipe {
  resolution: string;
  /** Such as "3500k"; invalid input stays as typed. Empty to encode by quality instead of bitrate. */
  bitrate: string;
  /** A lower value gives a better picture. */
  cq: number;
  /** 0 keeps the video's own frame rate. */
  maxFps: number;
  level: string;
}

/** The video settings that are passed to the main process. */
export interface BuildTranscodeOptions {
  /** The media engine's preset, which sets the key frame interval and, for encoding by quality, the highest bitrate. */
  preset: string;
  videoResolution: string;
  videoBitrate?: string | undefined;
  videoCq: number;
  videoMaxFps: number;
  videoLevel: string;
}

const row = <Id extends string>(
  id: Id,
  label: string,
  preset: string,
  resolution: string,
  cq: number,
  bitrate?: string,
) => {
  const videoMaxFps = id === 'original' ? 0 : 30;
  const recipe: BuildTranscodeOptions = {
    preset,
    videoResolution: resolution,
    videoBitrate: bitrate,
    videoCq: cq,
    videoMaxFps,
    videoLevel: 'auto',
  };
  return { id, label, recipe };
};

export const BUILD_TRANSCODE_PRESETS = [
  row('standard_web', '1080p · 质量优先 CQ 23', 'standard_web', '1080p', 23),
  row('mobile_light', '720p · 质量优先 CQ 28', 'mobile_light', '720p', 28),
  row('cinema_hq', '2K · 质量优先 CQ 19', 'cinema_hq', '2k', 19),
  row('ultra_4k', '4K · 质量优先 CQ 18', 'ultra_4k', '4k', 18),
  row('original', '原始分辨率 · 质量优先 CQ 18（仍会转码）', 'original', 'original', 18),
  row('standard_bitrate', '1080p · 目标码率 3 Mbps', 'standard_web', '1080p', 23, '3000k'),
  row('mobile_bitrate', '720p · 目标码率 1.5 Mbps', 'mobile_light', '720p', 28, '1500k'),
  row('cinema_bitrate', '原始分辨率 · 目标码率 6 Mbps', 'cinema_hq', 'original', 19, '6000k'),
  row('linear_drama', '1080p · 目标码率 2.2 Mbps', 'linear_drama', '1080p', 23, '2200k'),
  row('custom', '自定义分辨率与目标码率', 'custom', '1080p', 23, '3500k'),
];
export type BuildPresetId = (typeof BUILD_TRANSCODE_PRESETS)[number]['id'];

export const BUILD_RESOLUTIONS = ['4k', '2k', '1080p', '720p', 'original'];
export const BUILD_LEVELS = ['auto', '3.1', '4.0', '4.2', '5.0', '5.1'];
/** The limits of a quality value that the author types. */
export const [CQ_MIN, CQ_MAX] = [14, 32];

export const isBuildPreset = (value: unknown): value is BuildPresetId =>
  BUILD_TRANSCODE_PRESETS.some(({ id }) => id === value);

export function buildTranscodePreset(preset: BuildPresetId) {
  const found = BUILD_TRANSCODE_PRESETS.find(({ id }) => id === preset);
  if (!found) throw new Error(`Unknown build transcode preset: ${preset}`);
  return found;
}

export function recipeOfPreset(preset: BuildPresetId): CustomRecipe {
  const { videoResolution, videoBitrate = '', videoCq, videoMaxFps, videoLevel } = buildTranscodePreset(preset).recipe;
  return { resolution: videoResolution, bitrate: videoBitrate, cq: videoCq, maxFps: videoMaxFps, level: videoLevel };
}

export const DEFAULT_CUSTOM_RECIPE = recipeOfPreset('custom');

/** The custom values are kept while a preset is chosen, so the author finds them again later. */
export interface BuildTranscodeSelection {
  preset: BuildPresetId;
  custom: CustomRecipe;
}

export const DEFAULT_TRANSCODE_SELECTION: BuildTranscodeSelection = {
  preset: 'standard_web',
  custom: DEFAULT_CUSTOM_RECIPE,
};

/** In kbit/s. A value outside this range is a typing error, such as "4" for 4 Mbps. */
const [MIN_BITRATE, MAX_BITRATE] = [100, 200_000];

/** Converts a typed bitrate, such as "4 Mbps", "4m" or "4000", to the engine's form "4000k". Null if it isn't one. */
export function readBitrate(typed: string): string | null {
  const text = typed.normalize('NFKC').trim();
  const [, amount, unit = 'k'] = /^(\d+(?:\.\d+)?) *(?:([km])(?:bps|b\/s|bit\/s)?)?$/i.exec(text) ?? [];
  const isMega = unit.toLowerCase() === 'm';
  const rate = Math.round(Number(amount) * (isMega ? 1000 : 1));
  return rate >= MIN_BITRATE && rate <= MAX_BITRATE ? `${rate}k` : null;
}

/** Explains why the recipe can't be used; undefined if it can. */
export function recipeProblem({ preset, custom: { bitrate } }: BuildTranscodeSelection): string | undefined {
  if (preset !== 'custom' || !bitrate.trim() || readBitrate(bitrate)) return undefined;
  return translate('packaging.transcode.unknown_bitrate', '目标码率「{bitrate}」无效，请输入如 3500k 或 4 Mbps', {
    bitrate,
  });
}

export function resolveBuildTranscodeOptions(selection: BuildTranscodeSelection): BuildTranscodeOptions {
  const problem = recipeProblem(selection);
  if (problem) throw new Error(problem);
  const { preset, custom } = selection;
  const { recipe } = buildTranscodePreset(preset);
  if (preset !== 'custom') return { ...recipe };
  return {
    ...recipe,
    videoResolution: custom.resolution,
    videoBitrate: readBitrate(custom.bitrate) ?? undefined,
    videoCq: custom.cq,
    videoMaxFps: custom.maxFps,
    videoLevel: custom.level,
  };
}

// Stored form

export type CustomRecipeFields = ReturnType<typeof customRecipeToFields>;

export const customRecipeToFields = ({ resolution, bitrate, cq, maxFps, level }: CustomRecipe) => ({
  customVideoResolution: resolution,
  customVideoBitrate: bitrate,
  customVideoCq: cq,
  customVideoMaxFps: maxFps,
  customVideoLevel: level,
});

/** Reads the custom recipe. Missing and unusable values take their defaults. */
export function customRecipeFromFields(fields: Partial<Record<keyof CustomRecipeFields, unknown>>): CustomRecipe {
  const { resolution, bitrate, cq, maxFps, level } = DEFAULT_CUSTOM_RECIPE;
  const numberOr = (value: unknown, fallback: number) => (Number.isFinite(value) ? (value as number) : fallback);
  const { customVideoBitrate: stored = bitrate } = fields;
  return {
    resolution: BUILD_RESOLUTIONS.find((known) => known === fields.customVideoResolution) ?? resolution,
    bitrate: String(stored).trim() === '' ? '' : (readBitrate(String(stored)) ?? bitrate),
    cq: numberOr(fields.customVideoCq, cq),
    maxFps: numberOr(fields.customVideoMaxFps, maxFps),
    level: BUILD_LEVELS.find((known) => known === fields.customVideoLevel) ?? level,
  };
}

const PLACE = '.HV/media-recipe.json';

export async function loadSharedTranscodeRecipe(projectRoot: string): Promise<BuildTranscodeSelection | null> {
  const stored = Object(await openSettings(projectRoot, PLACE)) as Partial<CustomRecipeFields> & { preset?: unknown };
  return isBuildPreset(stored.preset) ? { preset: stored.preset, custom: customRecipeFromFields(stored) } : null;
}

/** Saves the project's shared recipe unless it is invalid. Returns whether it was written. */
export async function saveSharedTranscodeRecipe(projectRoot: string, { preset, custom }: BuildTranscodeSelection) {
  try {
    resolveBuildTranscodeOptions({ preset, custom });
    const text = JSON.stringify({ preset, ...customRecipeToFields(custom) }, null, 2);
    await getProjectBridge().writeTextFile(`${projectRoot}/${PLACE}`, text);
    return true;
  } catch {
    return false;
  }
}
