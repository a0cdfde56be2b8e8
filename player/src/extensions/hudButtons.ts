/*
 * Works out which buttons lie over the picture, what each looks like and what it opens.
 * `listHudButtons` takes the plan's placed views, has `describeButton` merge the author's settings
 * with the extension's defaults, and sorts the results. The helpers choose a look and fall back
 * step by step to an icon or text. Nothing is kept between calls, so a changed snapshot needs a
 * new call.
 */
import { glyphNamed } from '#core';
import {
  CONTROL_ITEM_EVIDENCE,
  CONTROL_ITEM_STARMAP,
  normalizeHudButtonSpan,
  type PloqButtonConfig,
  type PloqExtensionButton,
  resolveHudButtonSpan,
} from '#schema';
import type { Work } from '../host/work.ts';
import { controlIdOf, listViews, type PlacedView } from './placing.ts';
import { findSurface } from './surfaces.ts';
import { say, sayAuthored } from '../shell/texts.ts';

export type ButtonLook =
  | { kind: 'icon'; name: string; colour?: string }
  | { kind: 'text'; text: string }
  | { kind: 'texture'; assetId: string };

export interface HudButton {
  placed: PlacedView;
  title: string;
  /** Undefined when the extension's view draws the button. */
  look: ButtonLook | undefined;
  /** The button's width in cells of the row. */
  span: number;
  /**
   * The surface to open, looked up together with the extension's id. It is the button's own
   * control id if the view names none.
   */
  opens: string;
}

/** The buttons over the picture, in the author's order. A button whose surface cannot be opened is left out. */
export function listHudButtons(work: Work): HudButton[] {
  const { snapshot, plan } = work;
  // Keyed by control id, so a view with several bindings gets one button: the first whose surface
  // is found.
  const buttons = new Map<string, HudButton>();
  for (const placed of listViews(plan)) {
    const id = controlIdOf(placed);
    if (placed.view.slot !== 'hudItem' || buttons.has(id)) continue;
    if (id === CONTROL_ITEM_STARMAP && !snapshot.variables.starMap.visible) continue;
    const button = describeButton(work, placed);
    if (findSurface(plan, button.opens, placed.extension.id)) buttons.set(id, button);
  }
  // Buttons that the author has not placed go last.
  const order = new Set([...(snapshot.main.controlLayout?.hudItems ?? []), ...buttons.keys()]);
  // The set keeps an id at its first position, and an id without a button yields nothing. With
  // hudItems [b, x] and buttons a and b, the order b, x, a gives b, a.
  return [...order].flatMap((id) => buttons.get(id) ?? []);
}

type Style = Record<string, unknown>;

export function describeButton({ snapshot }: Work, placed: PlacedView): HudButton {
  const { extension, view, config } = placed;
  const { button, opens = controlIdOf(placed) } = view;
  const { starMap } = snapshot.variables;
  // `typeof null` is 'object' too, hence the inner fallback.
  const style = (typeof config.style === 'object' ? (config.style ?? {}) : {}) as Style;
  const span = style.span === undefined ? resolveHudButtonSpan(button) : normalizeHudButtonSpan(style.span);
  // The star map takes its title and look from the story's variables; only the span comes from the
  // style.
  if (controlIdOf(placed) === CONTROL_ITEM_STARMAP) {
    return {
      placed,
      title: sayAuthored(starMap.name, 'starmap.completion'),
      look: starMapLook(starMap, button),
      span,
      opens,
    };
  }
  const name = controlIdOf(placed) === CONTROL_ITEM_EVIDENCE ? say('evidence.title') : extension.name;
  const mode = modeOf(style, button);
  // Official extensions don't draw their buttons themselves.
  const look =
    mode === 'custom' && extension.artifact
      ? undefined
      : lookOf({ ...style, mode }, button, name, extension.artifact?.assets);
  // An empty label counts as unset, so `||` passes on to the default label and then the name.
  return { placed, title: textOf(style.label) || button?.defaults?.label || name, look, span, opens };
}

/** The author's choice among the looks that the button allows. */
function modeOf(style: Style, { modes = ['icon', 'texture', 'custom'], kind }: PloqExtensionButton = {}) {
  const wanted = style.mode ?? (kind === 'custom' ? kind : undefined);
  // A mode that the button doesn't allow gives way to the first allowed one: 'custom' with
  // ['icon', 'texture'] becomes 'icon'.
  return modes.find((mode) => mode === wanted) ?? modes[0];
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

function lookOf(
  style: Style,
  button: PloqExtensionButton | undefined,
  name: string,
  files: Record<string, string> = {},
): ButtonLook {
  const { icon = '', texture = '', label = '' } = button?.defaults ?? {};
  // Only the default texture is looked up among the extension's files; the author's is already an
  // asset id.
  const assetId = textOf(style.texture) || (files[texture] ?? texture);
  if (style.mode === 'texture' && assetId) return { kind: 'texture', assetId };
  // The author's icon is passed over if no glyph has its name, and then the default is tried.
  const glyph = [textOf(style.icon), icon].find(glyphNamed);
  if (glyph) return { kind: 'icon', name: glyph, ...(textOf(style.color) && { colour: textOf(style.color) }) };
  return { kind: 'text', text: textOf(style.label) || label || name };
}

function starMapLook(starMap: PloqButtonConfig, button: PloqExtensionButton | undefined): ButtonLook {
  if (starMap.buttonMode === 'texture' && starMap.iconAssetId) return { kind: 'texture', assetId: starMap.iconAssetId };
  if (starMap.buttonMode === 'button' && starMap.name)
    return { kind: 'text', text: sayAuthored(starMap.name, 'starmap.completion') };
  return { kind: 'icon', name: button?.defaults?.icon ?? '' };
}
