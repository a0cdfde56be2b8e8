import { createContext, use } from 'react';
import type { PloqButtonConfig, StarChartPresentation } from '#schema';
import { type TextValues, useLanguage } from '#studio/i18n/language.tsx';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { withFields } from '#studio/state/edits/records.ts';
import { patchStarChartPresentation, patchStarMap } from '#studio/state/star-map/edits.ts';
import type { StarMapConfigModel } from '#studio/state/star-map/model.ts';

export const StarMapContext = createContext<StarMapConfigModel | null>(null);

export type FieldOf<Value> = {
  [Name in keyof StarMapConfigModel]: StarMapConfigModel[Name] extends Value ? Name : never;
}[keyof StarMapConfigModel];

/** Merges fields into the latest star map. With `isAdjusting`, quick changes are one undo step. */
export function useStarMapEdit(): (patch: Partial<PloqButtonConfig>, isAdjusting?: boolean) => void {
  const { edit } = useOpenWork();
  return (patch, isAdjusting) =>
    edit((work) => withFields(work, { variables: patchStarMap(work, patch) }), {
      coalesceKey: isAdjusting ? `star-map:${Object.keys(patch).join()}` : undefined,
    });
}

/**
 * The texts and edits for the sections of the star map's pane. Each edit also switches the star map's button on, since
 * an author who styles the map wants it shown.
 */
export function useStarMap() {
  const { t } = useLanguage();
  const { edit } = useOpenWork();
  const editStarMap = useStarMapEdit();
  return {
    starMap: use(StarMapContext)!,
    text: (key: string, fallback: string, values?: TextValues) => t(`left_sidebar.starmap.${key}`, fallback, values),
    setItem: (patch: Partial<PloqButtonConfig>, isAdjusting?: boolean) =>
      editStarMap({ ...patch, visible: true }, isAdjusting),
    setPresentation: (patch: Partial<StarChartPresentation>) =>
      edit((work) => {
        const variables = patchStarMap({ variables: patchStarChartPresentation(work, patch) }, { visible: true });
        return withFields(work, { variables });
      }),
  };
}
