import { activeOfficialViews, type ExtensionPlan, popupSurface } from '#core';
import { OFFICIAL_SURFACE_CHAPTERS, OFFICIAL_SURFACE_STARMAP, type PloqExtensionView } from '#schema';
import { hasOfficialCode } from './officialCode.ts';

/** A page over the story: one at a time in each lane, those of the system above those of the content. */
export interface Surface {
  id: string;
  lane: NonNullable<PloqExtensionView['lane']>;
  presentation: NonNullable<PloqExtensionView['presentation']>;
  /** Where the official extension's code is. */
  folder: string;
  viewId: string;
}

export function findSurface({ official }: ExtensionPlan, surfaceId: string): Surface | undefined {
  for (const entry of official) {
    const view = activeOfficialViews(entry).find((candidate) => popupSurface(candidate) === surfaceId);
    const folder = entry.definition.sourceDir;
    if (!view || !hasOfficialCode(folder)) continue;
    return surfaceOf(surfaceId, folder, view);
  }
  return undefined;
}

export function surfaceOf(id: string, folder: string, view: PloqExtensionView): Surface {
  const { lane = 'content', presentation = 'fullscreen' } = view;
  return { id, lane, presentation, folder, viewId: view.id };
}

/** Without a star chart, the chapter list shows the viewer's progress. */
export const findStarMap = (plan: ExtensionPlan): Surface | undefined =>
  findSurface(plan, OFFICIAL_SURFACE_STARMAP) ?? findSurface(plan, OFFICIAL_SURFACE_CHAPTERS);

/** A lane holds one surface. One of the system takes the place of the content, which does not come back by itself. */
export function withSurface(open: readonly Surface[], surface: Surface): Surface[] {
  if (surface.lane === 'system') return [surface];
  return [surface, ...open.filter(({ lane }) => lane === 'system')];
}
