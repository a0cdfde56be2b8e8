/** Edits a picture of the project without the image editor, but with the same functions. */
import { assertReadableProjectPath } from '#studio/state/files/projectPaths.ts';
import {
  type AdjustKey,
  DEFAULT_ADJUST,
  DEFAULT_TRANSFORM,
  FILTER_PRESETS,
  type FilterKey,
  isTransformed,
  lengthUnitOf,
  type TransformSettings,
} from '#studio/state/images/adjustments.ts';
import { bakeEffects } from '#studio/state/images/bake.ts';
import { cropPicture, decodePicture, type Picture } from '#studio/state/images/pictures.ts';
import { persistImageBlob, readImageBlob } from '#studio/state/images/projectImages.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { resolveLocalUrl } from '../assets/assets.ts';

type Region = Record<'xPct' | 'yPct' | 'widthPct' | 'heightPct', number>;

interface EditRequest {
  path: string;
  crop?: Region;
  transform?: Partial<TransformSettings>;
  adjust?: Partial<Record<AdjustKey, number>>;
  filter?: string;
  namePrefix?: string;
}

/**
 * Refuses bad parameters before it reads the picture. After that the order is crop, effects,
 * measuring, saving, so a result that can't be decoded is never saved.
 */
export async function editImage(request: EditRequest, context: StudioExecutionContext) {
  const { crop, adjust = {}, namePrefix } = request;
  const url = resolveLocalUrl(assertReadableProjectPath(request.path), context);
  const filterPreset = resolvePreset(request.filter);
  const transform = { ...DEFAULT_TRANSFORM, ...request.transform };
  // A transform counts only if it differs from the default after merging, but adjust counts as
  // soon as it has a key, even one set to its default value.
  const hasEffect = filterPreset !== 'none' || isTransformed(transform) || Object.keys(adjust).length > 0;
  if (!crop && !hasEffect) {
    throw new StudioApiError('INVALID_PARAM', '未指定任何编辑操作（crop / transform / adjust / filter 至少其一）');
  }

  const original = await readImageBlob(url);
  const source = await decode(original);
  const effects = { adjust: { ...DEFAULT_ADJUST, ...adjust }, filterPreset, transform };
  // Cropping comes before the rotation, because the percentages refer to the unrotated source. The
  // length unit is taken from the whole source, so that a crop doesn't change it.
  const blob = await bakeEffects(crop ? cropWithin(source, crop) : source, effects, {
    type: original.type,
    lengthUnit: lengthUnitOf(source),
  });
  // Measured on the result, since a crop or a quarter turn changes the size: 400 × 300 turned by
  // 90 degrees is 300 × 400.
  const { width, height } = await decode(blob);
  return { ...(await persistImageBlob(blob, { projectRoot: context.projectRoot, namePrefix })), width, height };
}

const decode = (blob: Blob) =>
  decodePicture(blob).catch(() => {
    throw new StudioApiError('INVALID_ASSET', '图片加载失败或格式不受支持');
  });

/**
 * An omitted filter and an empty one both mean 'none'. Any other unknown key is an error rather
 * than a silent edit without a filter.
 */
function resolvePreset(filter = ''): FilterKey {
  const preset = FILTER_PRESETS.find(({ key }) => key === (filter || 'none'));
  if (!preset) throw new StudioApiError('INVALID_PARAM', `未知滤镜预设: ${filter}；可用值见 image.listFilterPresets`);
  return preset.key;
}

/** Percentages such as thirds can add up to slightly more than 100. */
const WHOLE = 100 + 1e-6;

function cropWithin(picture: Picture, { xPct, yPct, widthPct, heightPct }: Region): HTMLCanvasElement {
  // The second check catches a crop that starts on the far edge: xPct 100 with widthPct 0 adds up
  // to just 100 and would pass the first. Negative values are already refused by the schema.
  if (Math.max(xPct + widthPct, yPct + heightPct) > WHOLE || Math.max(xPct, yPct) >= 100) {
    throw new StudioApiError('INVALID_PARAM', '裁剪区域超出源图边界');
  }
  return cropPicture(picture, { x: xPct, y: yPct, width: widthPct, height: heightPct });
}
