import { asRecord } from '#studio/registries/host-inspector/hostContext.ts';

const MODES = ['icon', 'texture', 'custom'] as const;
export type HudButtonMode = (typeof MODES)[number];

/** How a button of the player's bar looks. */
export interface HudButtonStyle {
  mode: HudButtonMode;
  icon?: string;
  label?: string;
  texture?: string;
  /** Width in grid cells; without it the extension's view decides. */
  span?: number;
  /** Without a colour here, the player chooses one. */
  color?: string;
}

export function allowedModesFromConfig({ modes }: Record<string, unknown>): readonly HudButtonMode[] {
  const allowed = Array.isArray(modes) ? MODES.filter((mode) => modes.includes(mode)) : [];
  return allowed.length ? allowed : MODES;
}

/** Reads a stored style, leaving out or correcting invalid fields. */
export function readHudButtonStyle(value: unknown, allowed: readonly HudButtonMode[] = MODES): HudButtonStyle {
  const stored = asRecord(value) ?? {};
  const style: HudButtonStyle = { mode: allowed.find((mode) => mode === stored.mode) ?? allowed[0] ?? 'icon' };
  for (const field of ['icon', 'label', 'texture'] as const) {
    const text = stored[field];
    if (typeof text === 'string') style[field] = text;
  }
  if (typeof stored.color === 'string' && stored.color.trim()) style.color = stored.color;
  if (typeof stored.span === 'number' && Number.isFinite(stored.span)) {
    style.span = Math.min(3, Math.max(1, Math.round(stored.span)));
  }
  return style;
}
