/** Lists and mounts the views of the player's shell for the panes that set it up. */
import { listOfficialExtensions } from '#core';
import {
  extControlItemId,
  healControlLayout,
  type PloqExtensionSlot,
  type PloqExtensionView,
  type PloqRuntimeExtension,
  type PloqSnapshot,
  resolveHudButtonSpan,
  runtimeExtensionDisplayName,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { type ExtensionViewMount, listSlotMounts } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import { officialName } from '#studio/player-extensibility/mounts/officialTexts.ts';
import { createMountTarget } from '#studio/player-extensibility/mounts/planning.ts';
import { viewsForSlot } from '#studio/player-extensibility/mounts/slots.ts';
import type { ExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';

export interface SlotCandidate {
  id: string;
  /** The extension's name. */
  name: string;
  label: string;
  extension: PloqRuntimeExtension;
  view: PloqExtensionView;
  mounts: ExtensionViewMount[];
}

/** Lists the views for a slot in all of the work's own extensions that are switched on. */
export function listSlotCandidates(snapshot: PloqSnapshot, slot: PloqExtensionSlot): SlotCandidate[] {
  const mounted = listSlotMounts(snapshot, slot);
  const extensions = (snapshot.runtimeExtensions ?? []).filter(({ enabled }) => enabled !== false);
  return extensions.flatMap((extension) =>
    viewsForSlot(extension.views, slot).map((view) => {
      const name = runtimeExtensionDisplayName(extension);
      const mounts = mounted.filter((mount) => mount.extension.id === extension.id && mount.view.id === view.id);
      return {
        id: extControlItemId(extension.id, view.id),
        name,
        label: `${name} · ${view.id}`,
        extension,
        view,
        mounts,
      };
    }),
  );
}

/** Mounts or unmounts a view. When mounted, it starts with the settings that are stored for the view. */
export function setMounted(
  { extension, view, mounts }: SlotCandidate,
  isOn: boolean,
  actions: ExtensionViewMounts,
): void {
  if (isOn) actions.mountView(extension.id, createMountTarget(extension, view, ''), view.slot);
  else actions.removeMounts(mounts);
}

/** The extension's view that replaces a page of the player, if there is one. */
export const resolveRenderSource = (snapshot: PloqSnapshot, slot: PloqExtensionSlot): ExtensionViewMount | undefined =>
  listSlotMounts(snapshot, slot).find(({ binding }) => !binding.nodeId);

export interface HudRow {
  id: string;
  label: string;
  span: number;
  isOfficial: boolean;
  isMounted: boolean;
  /** Whether the button has a place in the bar, and so can be moved. */
  isPlaced: boolean;
  setMounted: (isOn: boolean, actions: ExtensionViewMounts) => void;
}

/**
 * Lists the buttons in the order of the player's bar, then those without a place there. Buttons of disabled ordinary
 * extensions aren't listed, but keep their places.
 */
export function listHudRows(snapshot: PloqSnapshot): HudRow[] {
  const { main, runtimeExtensions = [], officialExtensions } = snapshot;
  const own = listSlotCandidates(snapshot, 'hudItem').map((candidate) => ({
    id: candidate.id,
    label: candidate.label,
    span: resolveHudButtonSpan(candidate.view.button),
    isOfficial: false,
    isMounted: candidate.mounts.length > 0,
    setMounted: (isOn: boolean, actions: ExtensionViewMounts) => setMounted(candidate, isOn, actions),
  }));
  const official = listOfficialExtensions()
    .filter(({ id }) => !runtimeExtensions.some((extension) => extension.id === id))
    .flatMap(({ id, name, views, defaultEnabled }) => {
      const record = officialExtensions?.find((other) => other.id === id);
      return viewsForSlot(views, 'hudItem').map((view) => ({
        id: extControlItemId(id, view.id),
        label: `${officialName(translate, { id, name })} · ${view.id}`,
        span: resolveHudButtonSpan(view.button),
        isOfficial: true,
        isMounted: record
          ? record.enabled && record.bindings.some(({ enabled, viewId }) => enabled && viewId === view.id)
          : defaultEnabled,
        setMounted: (isOn: boolean, actions: ExtensionViewMounts) => actions.setOfficialViewEnabled(id, view.id, isOn),
      }));
    });
  const { hudItems } = healControlLayout(main, runtimeExtensions).controlLayout;
  const placeOf = ({ id, isPlaced }: HudRow) => (isPlaced ? hudItems.indexOf(id) : hudItems.length);
  return [...own, ...official]
    .map((row) => ({ ...row, isPlaced: hudItems.includes(row.id) }))
    .toSorted((a, b) => placeOf(a) - placeOf(b));
}
