/** The player's controls while a work plays: the HUD buttons, the overlays and the escape dialog. */
import { z } from 'zod';
import { isPlainObject } from '../normalizers/schemaSalvage.ts';
import type { PloqExtensionButton, PloqRuntimeExtension } from './extensions.ts';

const EXT_PREFIX = 'ext:';

export const CONTROL_ITEM_EVIDENCE = 'ext:ext.vantoro.detective-present:handbookButton';
export const CONTROL_ITEM_STARMAP = 'ext:ext.vantoro.starchart:button';

/** Ids of the official buttons in older works. */
const LEGACY_CONTROL_ITEM_IDS: ReadonlyMap<string, string> = new Map([
  ['builtin:evidence', CONTROL_ITEM_EVIDENCE],
  ['builtin:starmap', CONTROL_ITEM_STARMAP],
]);

export function extControlItemId(extensionId: string, viewId: string): string {
  return `${EXT_PREFIX}${extensionId}:${viewId}`;
}

export function parseExtControlItemId(id: string): { extensionId: string; viewId: string } | undefined {
  if (!id.startsWith(EXT_PREFIX)) return undefined;
  const [extensionId, viewId, ...more] = id.slice(EXT_PREFIX.length).split(':');
  return extensionId && viewId && more.length === 0 ? { extensionId, viewId } : undefined;
}

function migrateControlItemId(id: string): string {
  return LEGACY_CONTROL_ITEM_IDS.get(id) ?? id;
}

function isOfficialControlItemId(id: string): boolean {
  return id.startsWith('ext:ext.vantoro.');
}

const HUD_BUTTON_SIZES = ['s', 'm', 'l', 'xl'] as const;
export type HudButtonSize = (typeof HUD_BUTTON_SIZES)[number];

/** Names of the sizes in older works. */
const LEGACY_HUD_SIZE: ReadonlyMap<unknown, HudButtonSize> = new Map([
  ['sm', 's'],
  ['md', 'm'],
  ['lg', 'l'],
]);

const HUD_BUTTON_GAP_DEFAULT = 8;
export const HUD_BUTTON_GAP_MAX = 64;
/** Older works stored a size name for the gap. */
const HUD_BUTTON_GAP_PX: ReadonlyMap<unknown, number> = new Map([
  ['s', 4],
  ['m', 8],
  ['l', 12],
  ['xl', 16],
  ['sm', 4],
  ['md', 8],
  ['lg', 12],
]);

/** The most cells of the button row that one button may take. */
const HUD_BUTTON_MAX_SPAN = 3;

/** The default for the button row's least distance from the top. A status bar may push the row further down. */
export const HUD_MIN_TOP_DEFAULT = 8;
export const HUD_MIN_TOP_MAX = 120;

export function normalizeHudButtonSize(stored: unknown): HudButtonSize {
  return HUD_BUTTON_SIZES.find((size) => size === stored) ?? LEGACY_HUD_SIZE.get(stored) ?? 'm';
}

export function normalizeHudButtonGap(stored: unknown): number {
  const named = HUD_BUTTON_GAP_PX.get(stored);
  if (named !== undefined) return named;
  const isEmpty = stored === null || (typeof stored === 'string' && !stored.trim());
  return wholePixels(isEmpty ? undefined : stored, HUD_BUTTON_GAP_MAX, HUD_BUTTON_GAP_DEFAULT);
}

export function normalizeHudMinTop(stored: unknown): number {
  return wholePixels(stored === null ? 0 : stored, HUD_MIN_TOP_MAX, HUD_MIN_TOP_DEFAULT);
}

function wholePixels(stored: unknown, max: number, fallback: number): number {
  const pixels = typeof stored === 'object' ? Number.NaN : Number(stored);
  return Number.isFinite(pixels) ? Math.min(Math.max(Math.round(pixels), 0), max) : fallback;
}

export function normalizeHudButtonSpan(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return 1;
  return Math.min(Math.max(Math.round(value), 1), HUD_BUTTON_MAX_SPAN);
}

export function resolveHudButtonSpan(button: PloqExtensionButton | undefined): number {
  return normalizeHudButtonSpan(button?.span);
}

/** Accepts any stored style and replaces invalid values. An error would discard the layout with its button order. */
export const HudStyleSchema = z.preprocess(
  (raw) => {
    const { size, gap, minTop } = isPlainObject(raw) ? raw : {};
    return {
      size: normalizeHudButtonSize(size),
      gap: normalizeHudButtonGap(gap),
      minTop: normalizeHudMinTop(minTop),
    };
  },
  z.object({
    size: z.enum(HUD_BUTTON_SIZES),
    gap: z.int().min(0).max(HUD_BUTTON_GAP_MAX),
    minTop: z.int().min(0).max(HUD_MIN_TOP_MAX),
  }),
);

/** The order of the controls, as lists of item ids: buttons along their row, overlays from bottom to top. */
export const ControlLayoutSchema = z.object({
  hudItems: z.array(z.string()).default([]),
  overlays: z.array(z.string()).default([]),
  hudStyle: HudStyleSchema.prefault({}),
});
export type ControlLayout = z.infer<typeof ControlLayoutSchema>;

/** Names a modal view that replaces the player's own escape dialog. */
export const PloqEscapeDialogRefSchema = z.object({
  extensionId: z.string().min(1),
  viewId: z.string().min(1),
});
export type PloqEscapeDialogRef = z.infer<typeof PloqEscapeDialogRefSchema>;

type Extension = Pick<PloqRuntimeExtension, 'id' | 'views' | 'bindings'>;

function mountedViewIds(extension: Extension): Set<string> {
  return new Set(extension.bindings.flatMap(({ enabled, viewId }) => (enabled && viewId ? [viewId] : [])));
}

/** Lists the HUD buttons that enabled bindings name, by the `order` of their views. Those without one come last. */
function legacyHudEntries(extensions: readonly Extension[]): { id: string; rank: number }[] {
  const entries = extensions.flatMap((extension) => {
    const mounted = mountedViewIds(extension);
    return extension.views
      .filter((view) => view.slot === 'hudItem' && mounted.has(view.id))
      .map((view) => ({ id: extControlItemId(extension.id, view.id), rank: view.order ?? Number.POSITIVE_INFINITY }));
  });
  return entries.toSorted((a, b) => (a.rank === b.rank ? a.id.localeCompare(b.id) : a.rank - b.rank));
}

/** Lists the overlays that enabled bindings name, in the order of the bindings. */
function legacyOverlayIds(extensions: readonly Extension[]): string[] {
  return extensions.flatMap(({ id, views, bindings }) =>
    bindings.flatMap(({ enabled, viewId }) => {
      const view = enabled && viewId ? views.find((candidate) => candidate.id === viewId) : undefined;
      return view?.slot === 'overlay' ? [extControlItemId(id, view.id)] : [];
    }),
  );
}

function migrateIdList(ids: readonly string[]): string[] {
  return [...new Set(ids.map(migrateControlItemId))];
}

/** Keeps the author's order, removes unmounted items and appends new ones. Official buttons always stay. */
function reconcileIdList(stored: readonly string[], mounted: readonly string[]): string[] {
  const kept = migrateIdList(stored).filter((id) => mounted.includes(id) || isOfficialControlItemId(id));
  return [...new Set([...kept, ...mounted])];
}

/** Brings the stored layout in line with the views that are mounted now. */
export function healControlLayout(
  main: { controlLayout?: unknown } | null | undefined,
  runtimeExtensions: readonly Extension[] | undefined,
): { controlLayout: ControlLayout; healed: boolean } {
  const extensions = runtimeExtensions ?? [];
  const raw = main?.controlLayout;
  const reading = ControlLayoutSchema.safeParse(raw);
  const stored = reading.data ?? ControlLayoutSchema.parse({});

  const rawStyle = isPlainObject(raw) && isPlainObject(raw.hudStyle) ? raw.hudStyle : {};
  const hudStyle = HudStyleSchema.parse({
    size: rawStyle.size ?? stored.hudStyle.size,
    gap: rawStyle.gap ?? stored.hudStyle.gap,
    minTop: rawStyle.minTop ?? stored.hudStyle.minTop,
  });
  const hudIds = legacyHudEntries(extensions).map(({ id }) => id);
  const hudItems = reconcileIdList(stored.hudItems, hudIds);
  const overlays = reconcileIdList(stored.overlays, legacyOverlayIds(extensions));

  const healed =
    !reading.success ||
    rawStyle.size !== hudStyle.size ||
    rawStyle.gap !== hudStyle.gap ||
    rawStyle.minTop !== hudStyle.minTop ||
    !isSameList(hudItems, stored.hudItems) ||
    !isSameList(overlays, stored.overlays);
  return { controlLayout: { hudItems, overlays, hudStyle }, healed };
}

function isSameList(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((id, index) => id === b[index]);
}

/** Finds the surface of the work's own escape dialog. If there is none, the player shows its built-in one. */
export function resolveEscapeDialogSurfaceId(
  reference: PloqEscapeDialogRef | undefined,
  runtimeExtensions: readonly (Extension & Pick<PloqRuntimeExtension, 'enabled'>)[] | undefined,
): string | undefined {
  const extension = runtimeExtensions?.find(({ id }) => id === reference?.extensionId);
  if (!reference || !extension || extension.enabled === false) return undefined;
  const view = extension.views.find(({ id }) => id === reference.viewId);
  if (view?.slot !== 'modal') return undefined;
  const isMounted = extension.bindings.some(({ enabled, viewId }) => enabled && (!viewId || viewId === view.id));
  return isMounted ? (view.surface ?? view.id) : undefined;
}
