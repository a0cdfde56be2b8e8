import { activeOfficialViews } from '#core';
import {
  CONTROL_ITEM_STARMAP,
  extControlItemId,
  normalizeHudButtonSpan,
  type PloqButtonConfig,
  type PloqExtensionBinding,
  type PloqExtensionButton,
  resolveHudButtonSpan,
} from '#schema';
import type { Work } from '../host/work.ts';
import { findSurface } from './surfaces.ts';

/** What stands on a button of the player. */
export type ButtonLook =
  | { kind: 'icon'; name: string; colour?: string }
  | { kind: 'text'; text: string }
  | { kind: 'texture'; assetId: string };

export interface HudButton {
  id: string;
  title: string;
  look: ButtonLook;
  /** Cells of the row. */
  span: number;
  opens: string;
}

/** The buttons over the picture, in their author's order; one whose surface cannot be opened is none. */
export function listHudButtons({ snapshot, plan }: Work): HudButton[] {
  const { starMap } = snapshot.variables;
  const buttons = new Map<string, HudButton>();
  for (const entry of plan.official) {
    const { id: extensionId, name } = entry.definition;
    for (const view of activeOfficialViews(entry)) {
      if (view.slot !== 'hudItem' || !view.opens || !findSurface(plan, view.opens)) continue;
      const id = extControlItemId(extensionId, view.id);
      const isStarMap = id === CONTROL_ITEM_STARMAP;
      if (isStarMap && !starMap.visible) continue;
      const style = styleOf(entry.bindings, view.id);
      const look = isStarMap ? starMapLook(starMap, view.button) : lookOf(style, view.button, name);
      const span = style.span === undefined ? resolveHudButtonSpan(view.button) : normalizeHudButtonSpan(style.span);
      buttons.set(id, { id, title: (isStarMap && starMap.name) || name, look, span, opens: view.opens });
    }
  }
  // Those that the author has not placed go last.
  const order = new Set([...(snapshot.main.controlLayout?.hudItems ?? []), ...buttons.keys()]);
  return [...order].flatMap((id) => buttons.get(id) ?? []);
}

type Style = Record<string, unknown>;

/** The look that the author has given to one button. */
function styleOf(bindings: readonly PloqExtensionBinding[], viewId: string): Style {
  const binding = bindings.find((candidate) => candidate.enabled && candidate.viewId === viewId);
  const style = binding?.config.style;
  return typeof style === 'object' && style !== null ? (style as Style) : {};
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

function lookOf(style: Style, button: PloqExtensionButton | undefined, name: string): ButtonLook {
  const { icon = '', texture = '', label = '' } = button?.defaults ?? {};
  const assetId = textOf(style.texture) || texture;
  if (style.mode === 'texture' && assetId) return { kind: 'texture', assetId };
  const glyph = textOf(style.icon) || icon;
  if (glyph) return { kind: 'icon', name: glyph, ...(textOf(style.color) && { colour: textOf(style.color) }) };
  return { kind: 'text', text: textOf(style.label) || label || name };
}

function starMapLook(starMap: PloqButtonConfig, button: PloqExtensionButton | undefined): ButtonLook {
  if (starMap.buttonMode === 'texture' && starMap.iconAssetId) return { kind: 'texture', assetId: starMap.iconAssetId };
  if (starMap.buttonMode === 'button' && starMap.name) return { kind: 'text', text: starMap.name };
  return { kind: 'icon', name: button?.defaults?.icon ?? '' };
}
