/*
 * Draws a small, inert picture of the default ending stage for one ending type. The stage, its
 * texts and its variable values are worked out from the shown work, then laid out at the size of a
 * phone and scaled down to the width the frame really has. An observer on the frame supplies that
 * width, so the picture follows the side bar when it is resized.
 */
import { useCallback, useMemo, useState } from 'react';
import { endingSystemTextValues, resolveStageBaseBoxes, resolveStageLayoutBoxes } from '#core';
import { type EndingType, type PloqSnapshot, resolveEndingCopy } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { StageMonitorEntityLayer } from '#studio/layout/stage/entities/StageMonitorEntityLayer.tsx';
import { monitorVariableValues } from '#studio/layout/stage/variables.ts';
import { useShownWork } from '#studio/state/document/openWork.ts';
import {
  copyVariantOf,
  resolveEditorEndingStage,
  resolveEndingSeedPresentation,
} from '#studio/state/stages/endings.ts';

const PHONE = { short: 390, long: 844 };
/** Limits the width of an upright phone, which would otherwise be too tall for the side bar. */
const MAX_UPRIGHT_WIDTH = 150;

/**
 * Gathers what the entity layer needs as props. The lookup turns text keys into words in the
 * current language.
 */
function describeDefaultEnding(work: PloqSnapshot, variant: EndingType, lookup: (key: string) => string) {
  const stage = resolveEditorEndingStage(
    work,
    { targetType: 'ending-default', targetId: variant, endingVariant: variant },
    lookup,
  );
  // The stage's own orientation wins; the work's setting counts only when the stage has none. A
  // landscape stage is then laid out at 844 by 390, any other at 390 by 844.
  const isLandscape = (stage.orientation ?? work.main.meta.screenOrientation) === 'landscape';
  const [width, height] = isLandscape ? [PHONE.long, PHONE.short] : [PHONE.short, PHONE.long];
  const copyVariant = copyVariantOf(variant);
  const copy = resolveEndingCopy(copyVariant, resolveEndingSeedPresentation(work, {}, variant), lookup);
  return {
    ...resolveStageLayoutBoxes(width, height, stage.bgNaturalRatio),
    entities: stage.entities,
    baseBoxes: resolveStageBaseBoxes(stage),
    resources: work.resources,
    variableValueMap: monitorVariableValues(work.variables.importantInfo, stage.localVariables, {}),
    systemTexts: endingSystemTextValues(copy, copyVariant),
  };
}

/** The stickers of the default ending, which scenes show unless they have an ending of their own. */
export function EndingDefaultPreview({ variant }: { variant: EndingType }) {
  const language = useLanguage();
  const { t } = language;
  const work = useShownWork();
  // Worked out again only when the work, the ending type or the language changes, not when a new
  // width is measured. Without a work the result is empty and nothing is drawn.
  const layer = useMemo(
    () => work && describeDefaultEnding(work, variant, (key) => language.t(key, key)),
    [work, variant, language],
  );
  // Zero until the first measurement, so the stage is scaled to nothing at first. A stage 390 wide
  // in a frame of 150 gets a scale of about 0.38.
  const [shownWidth, setShownWidth] = useState(0);
  // A ref callback rather than an effect, because the frame appears only once there is a work. It
  // must keep its identity: a new function on each render would make React disconnect and rebuild
  // the observer every time. React calls the returned function when the frame goes away.
  const measure = useCallback((frame: HTMLDivElement) => {
    const observer = new ResizeObserver(() => setShownWidth(frame.clientWidth));
    observer.observe(frame);
    return () => observer.disconnect();
  }, []);
  if (!layer) return null;
  const { width, height } = layer.devBox;
  return (
    <>
      <div
        ref={measure}
        role="img"
        aria-label={t('ending_defaults.preview', '默认结局舞台预览')}
        className="relative mx-auto w-full overflow-hidden rounded-md bg-field outline outline-line"
        style={{ aspectRatio: `${width} / ${height}`, maxWidth: width < height ? MAX_UPRIGHT_WIDTH : undefined }}
      >
        <div
          inert
          className="absolute top-0 left-0 origin-top-left"
          style={{ width, height, scale: shownWidth / width }}
        >
          <StageMonitorEntityLayer {...layer} currentTime={0} />
        </div>
      </div>
      <p className="text-center text-2xs text-faint">
        {t('ending_defaults.preview_caption', '实际默认舞台，系统文案随当前设置显示')}
      </p>
    </>
  );
}
