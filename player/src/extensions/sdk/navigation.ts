/*
 * Gives a mounted view its ways to open and close surfaces, start or load a playback and leave.
 * Each call reaches the player anew through `caller`, and since the methods are async, a refusal
 * arrives as a rejected promise.
 */
import type { RuntimeVueViewProps } from 'vts-runtime-sdk';
import type { PlacedView } from '../placing.ts';
import { findSurface, type Surface } from '../surfaces.ts';
import type { Caller } from './caller.ts';
import { Refusal } from './player.ts';

export function createNavigation(caller: Caller, { extension, view }: PlacedView): RuntimeVueViewProps['navigation'] {
  const isOwn = ({ placed }: Surface) => placed.extension.id === extension.id;
  const isThisView = (surface: Surface) => isOwn(surface) && surface.placed.view.id === view.id;
  // Tries the choices in order and closes the last matching surface in the list. `closeSurface`
  // thus prefers this view and falls back to another of the same extension; with no match nothing
  // happens.
  const close = (...choices: ((surface: Surface) => boolean)[]) => {
    const { host } = caller.reach();
    const surface = choices.map((choice) => host.surfaces.findLast(choice)).find(Boolean);
    if (surface) host.closeSurface(surface.id);
  };
  return {
    openPlayback: async (request = {}) => caller.reach().openPlayback(request),
    openEntry: async () => caller.reach().openEntry(),
    loadSave: async (saveId) => caller.reach().openPlayback({ start: 'load', saveId, autoPlay: true }),
    requestExit: async () => caller.reach().leave(),
    async openSurface(surfaceId) {
      const { host } = caller.reach();
      const surface = findSurface(host.work.plan, surfaceId, extension.id);
      if (!surface) throw new Refusal('SURFACE_NOT_FOUND', `作品里没有页面「${surfaceId}」`);
      // Only another extension's surface needs the `surface.open` right.
      if (!isOwn(surface)) caller.reach('surface.open');
      host.openSurface(surfaceId, extension.id);
    },
    closeSurface: async () => close(isThisView, isOwn),
    closeModal: async () => close(isThisView),
  };
}
