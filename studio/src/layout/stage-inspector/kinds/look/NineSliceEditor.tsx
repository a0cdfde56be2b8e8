/*
 * Edits the four insets of a nine-slice background and previews where they cut the picture. Insets
 * count pixels of the source picture, so the preview image also serves to measure it: its load
 * event supplies the natural size, from which the field limits, guide lines and overlap warnings
 * follow. Until then the fields work with the general limit. Edits go to `update` as a function of
 * the latest sticker, because one side is merged into the other three.
 */
import { useState } from 'react';
import { resolveAssetUrl, type StageVisualConfig } from '#schema';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { UpdateSticker } from '../../card/edits.ts';
import { Note } from '../../card/rows.tsx';
import { useCardSurroundings } from '../../card/surroundings.ts';
import {
  clampNineSliceInset,
  detectNineSliceIssues,
  type ImageSize,
  maxNineSliceInset,
  NINE_SLICE_SIDES,
  nineSliceGuidePercent,
  type NineSliceSide,
} from './nineSlice.ts';

const SIDE_LABELS = {
  top: '上边距 (原图 px)',
  right: '右边距 (原图 px)',
  bottom: '下边距 (原图 px)',
  left: '左边距 (原图 px)',
};

/**
 * Keyed by the issue names from `detectNineSliceIssues`, so a new issue needs a text here.
 */
const ISSUE_TEXTS = {
  horizontal_overlap: '左右边距之和不小于原图宽度，中间与上下边将显示为空',
  vertical_overlap: '上下边距之和不小于原图高度，中间与左右边将显示为空',
};

/**
 * Each class stretches a line along its side and makes it one pixel thick. The distance from that
 * side is set inline, as in `left: 25%`.
 */
const GUIDES = { top: 'inset-x-0 h-px', right: 'inset-y-0 w-px', bottom: 'inset-x-0 h-px', left: 'inset-y-0 w-px' };

export function NineSliceEditor({ visual, update }: { visual: StageVisualConfig; update: UpdateSticker }) {
  const { t } = useLanguage();
  const url = resolveAssetUrl(useCardSurroundings().resources, 'images', visual.backgroundAssetId);
  const [loaded, setLoaded] = useState<ImageSize & { url: string }>();
  // The address is stored with the size so that a measurement counts only for the picture it came
  // from. When another picture is chosen, the old size is ignored at once, and guides and warnings
  // wait for the new load.
  const size = loaded?.url === url ? loaded : undefined;
  const insets = visual.nineSlice;
  const setInset = (side: NineSliceSide, inset: number) =>
    update((latest) => {
      // A button that follows the theme has no insets of its own, so the edit starts from the shown ones.
      const base = latest.styleInherit ? insets : latest.visual.nineSlice;
      // Clamping happens here as well as in the field, so a committed 12.6 is stored as 13. The
      // other three sides are carried over from `base`.
      return { visual: { nineSlice: { ...base, [side]: clampNineSliceInset(inset) } } };
    });
  // The `key` on the image makes React mount a fresh element when the address changes. Without an
  // address the preview is left out, but the insets can still be edited.
  return (
    <>
      <PropertyRow label={t('stage.inspector.nine_slice_edges', '九宫边距(上/右/下/左)')}>
        <div className="grid w-full grid-cols-4 gap-1">
          {NINE_SLICE_SIDES.map((side) => {
            const label = t(`stage.inspector.nine_slice_${side}`, SIDE_LABELS[side]);
            return (
              <DebouncedNumberField
                key={side}
                className="px-0.5 text-center"
                title={label}
                ariaLabel={label}
                min={0}
                max={maxNineSliceInset(side, size)}
                value={insets[side]}
                onCommit={(inset) => setInset(side, inset)}
              />
            );
          })}
        </div>
      </PropertyRow>
      {url && (
        <PropertyRow label={t('stage.inspector.nine_slice_preview', '切线预览')}>
          <div className="relative max-w-full outline outline-line-strong">
            <img
              key={url}
              src={url}
              alt=""
              draggable={false}
              className="block max-h-35 max-w-full"
              onLoad={({ currentTarget }) =>
                setLoaded({ url, width: currentTarget.naturalWidth, height: currentTarget.naturalHeight })
              }
              onError={() => setLoaded(undefined)}
            />
            {size &&
              NINE_SLICE_SIDES.map((side) => (
                <span
                  key={side}
                  className={`pointer-events-none absolute bg-accent ${GUIDES[side]}`}
                  style={{ [side]: `${nineSliceGuidePercent(side, insets, size)}%` }}
                />
              ))}
          </div>
          {size && (
            <Note>
              {t('stage.inspector.nine_slice_source_size', '原图 {w}×{h} px，边距按原图像素计', {
                w: size.width,
                h: size.height,
              })}
            </Note>
          )}
          {detectNineSliceIssues(insets, size).map((issue) => (
            <Note key={issue} tone="warning">
              {t(`stage.inspector.nine_slice_${issue}`, ISSUE_TEXTS[issue])}
            </Note>
          ))}
        </PropertyRow>
      )}
    </>
  );
}
