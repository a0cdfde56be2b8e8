import { type ExtensionPlan, isLegacyReplacementSlot, LEGACY_REPLACEMENT_SLOTS_SURFACES, popupSurface } from '#core';
import {
  OFFICIAL_SURFACE_CHAPTERS,
  OFFICIAL_SURFACE_STARMAP,
  type PloqExtensionView,
  resolveEscapeDialogSurfaceId,
} from '#schema';
import type { Work } from '../host/work.ts';
import { bindingsOf, controlIdOf, listExtensions, listViews, type PlacedView, placeView } from './placing.ts';

/** A page over the story. The content lane and, above it, the system lane hold one page each. */
export interface Surface {
  id: string;
  lane: NonNullable<PloqExtensionView['lane']>;
  /** "popup": a button's own view, around which the player draws mask and close button. */
  presentation: NonNullable<PloqExtensionView['presentation']> | 'popup';
  placed: PlacedView;
}

/** The page that a view opens as. A button that opens no other page opens its own view, as a pop-up. */
export function surfaceOf(placed: PlacedView): Surface | undefined {
  const { slot, opens, lane = 'content', presentation = slot === 'drawer' ? 'drawer' : 'fullscreen' } = placed.view;
  if (slot === 'hudItem') return opens ? undefined : { id: controlIdOf(placed), lane, presentation: 'popup', placed };
  const id = isLegacyReplacementSlot(slot) ? LEGACY_REPLACEMENT_SLOTS_SURFACES[slot] : popupSurface(placed.view);
  return id === undefined ? undefined : { id, lane, presentation, placed };
}

const findAmong = (views: readonly PlacedView[], surfaceId: string) =>
  views.map(surfaceOf).find((surface) => surface?.id === surfaceId);

/** Finds a page by its id. The asking extension's own modals and drawers come first, even unmounted ones. */
export function findSurface(plan: ExtensionPlan, surfaceId: string, askedBy?: string): Surface | undefined {
  const asking = listExtensions(plan).find(({ id, artifact }) => artifact && id === askedBy);
  const own = asking?.views.filter(popupSurface).map((view) => placeView(asking, view, bindingsOf(asking, view)[0]));
  return findAmong(own ?? [], surfaceId) ?? findAmong(listViews(plan), surfaceId);
}

/** Finds the star chart, or without one the chapter list, which also shows the viewer's progress. */
export const findStarMap = (plan: ExtensionPlan): Surface | undefined =>
  findSurface(plan, OFFICIAL_SURFACE_STARMAP) ?? findSurface(plan, OFFICIAL_SURFACE_CHAPTERS);

/** The work's own question before leaving, if it has one. */
export function findEscapeDialog({ snapshot: { main }, plan }: Work): Surface | undefined {
  const running = plan.ordinary.map(({ artifact }) => artifact);
  const surfaceId = resolveEscapeDialogSurfaceId(main.escapeDialog, running);
  return surfaceId === undefined ? undefined : findSurface(plan, surfaceId, main.escapeDialog?.extensionId);
}

/**
 * Opens a page in place of the one in its lane. A system page also closes the content page, which doesn't come back by
 * itself.
 */
export function withSurface(open: readonly Surface[], surface: Surface): Surface[] {
  if (surface.lane === 'system') return [surface];
  return [surface, ...open.filter(({ lane }) => lane === 'system')];
}

/**
 * Whether the story waits while a page is open. It goes on beside a drawer, unless the drawer replaces the star chart or
 * the chapter list.
 */
export const coversStory = ({ id, presentation, placed }: Surface): boolean =>
  placed.view.slot !== 'drawer' ||
  presentation === 'fullscreen' ||
  id === OFFICIAL_SURFACE_STARMAP ||
  id === OFFICIAL_SURFACE_CHAPTERS;

/** Finds the open pages again in an edited work, and drops those that it no longer has. */
export const findAgain = (plan: ExtensionPlan, open: readonly Surface[]): Surface[] =>
  open.flatMap(({ id, placed }) => findSurface(plan, id, placed.extension.id) ?? []);
