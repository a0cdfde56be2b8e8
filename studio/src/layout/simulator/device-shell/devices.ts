/** The devices on which works, option menus and stages are previewed. */
import type { PloqScreenOrientation, UniversalStageData } from '#schema';
import type { TranslateFn } from '#studio/i18n/language.tsx';

export type DeviceType = 'mobile' | 'tablet' | 'pc' | 'custom';

/**
 * The sides are as listed, not sorted: a preset may be wide or tall before any rotation.
 */
export interface DevicePreset {
  id: string;
  name: string;
  width: number;
  height: number;
  type: DeviceType;
}

/**
 * The tuple type promises at least one entry, so the toolbar can take the first without checking.
 * The order matters, since that entry's sides are the fallback for unreadable sizes.
 */
export const DEVICE_PRESETS: readonly [DevicePreset, ...DevicePreset[]] = [
  { id: 'iphone-12-pro', name: 'iPhone 12 Pro', width: 390, height: 844, type: 'mobile' },
  { id: 'iphone-14-pro-max', name: 'iPhone 14 Pro Max', width: 430, height: 932, type: 'mobile' },
  { id: 'ipad-pro', name: 'iPad Pro', width: 1024, height: 1366, type: 'tablet' },
  { id: 'generic-landscape', name: '移动端横屏 (Landscape)', width: 844, height: 390, type: 'mobile' },
  { id: 'pc-hd', name: '正常电脑 (1280x720)', width: 1280, height: 720, type: 'pc' },
  { id: 'pc-fhd', name: '全高清电脑 (1920x1080)', width: 1920, height: 1080, type: 'pc' },
  { id: 'custom', name: '自定义尺寸 (Custom)', width: 375, height: 667, type: 'custom' },
];

/**
 * Hyphens become underscores in the key, so "ipad-pro" is looked up as simulator.device.ipad_pro.
 */
export const devicePresetName = (t: TranslateFn, { id, name }: DevicePreset): string =>
  t(`simulator.device.${id.replaceAll('-', '_')}`, name);

export interface TestDevicePreset extends DevicePreset {
  type: Exclude<DeviceType, 'custom'>;
}

/** The devices of the stage editor. The first one replaces a stored device that is no longer listed. */
export const TEST_DEVICE_PRESETS: readonly [TestDevicePreset, ...TestDevicePreset[]] = [
  { id: 'phone-9-16', name: '标配手机 (390×844)', width: 390, height: 844, type: 'mobile' },
  { id: 'phone-19-5-9', name: '全面屏手机 (430×932)', width: 430, height: 932, type: 'mobile' },
  { id: 'pc-16-9', name: '16:9 电脑/电视 (1920×1080)', width: 1920, height: 1080, type: 'pc' },
  { id: 'pc-hd', name: '正常电脑 (1280×720)', width: 1280, height: 720, type: 'pc' },
  { id: 'cinema-21-9', name: '21:9 电影宽屏 (2560×1080)', width: 2560, height: 1080, type: 'pc' },
  { id: 'tablet-4-3', name: '4:3 iPad 平板 (1024×768)', width: 1024, height: 768, type: 'tablet' },
  { id: 'tablet-16-10', name: '16:10 平板电脑 (1280×800)', width: 1280, height: 800, type: 'tablet' },
];

/** The orientation in which a device is usually held; undefined for tablets, which are held either way. */
export function naturalOrientationOf(presetId: string): PloqScreenOrientation | undefined {
  // Searches the stage editor's list only. "ipad-pro" is not in it and gives undefined, just as an
  // unknown id or a tablet does.
  const type = TEST_DEVICE_PRESETS.find(({ id }) => id === presetId)?.type;
  if (type === 'pc') return 'landscape';
  return type === 'mobile' ? 'portrait' : undefined;
}

/**
 * Sorts the two sides before assigning them, so it doesn't matter which way round the preset lists
 * them: 1920 by 1080 in portrait gives 1080 by 1920, and a phone of 390 by 844 in landscape gives
 * 844 by 390.
 */
export function orientedDimensions(
  preset: Partial<Pick<TestDevicePreset, 'width' | 'height'>>,
  orientation: PloqScreenOrientation,
): { width: number; height: number } {
  // Each side is replaced on its own if it is missing, zero or NaN. With only a width of 390, the
  // sides are 390 and 1080, so portrait gives 390 by 1080.
  const sides = [preset.width || 1920, preset.height || 1080];
  const [long, short] = [Math.max(...sides), Math.min(...sides)];
  return orientation === 'portrait' ? { width: short, height: long } : { width: long, height: short };
}

/**
 * The type check turns away numeric strings such as "1920", and the finite check turns away NaN
 * and Infinity.
 */
const isLength = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value > 0;

/**
 * Both sides are needed: a stage with a base width of 1920 but no base height has no valid frame.
 */
export const hasValidFrame = (stage: Pick<Partial<UniversalStageData>, 'baseWidth' | 'baseHeight'>): boolean =>
  isLength(stage.baseWidth) && isLength(stage.baseHeight);
