/** What the skin preview can show: the player's own modules, and the views of extensions. */
import { listOfficialExtensions, type OfficialExtensionDefinition, parseExtensionModuleToken } from '#core';
import {
  type ConfigSchema,
  extControlItemId,
  type PloqExtensionBinding,
  type PloqExtensionSlot,
  type PloqExtensionView,
  type PloqSnapshot,
  runtimeExtensionDisplayName,
} from '#schema';
import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { readViewSchema } from '#studio/player-extensibility/mounts/interactionLayers.ts';
import { officialName } from '#studio/player-extensibility/mounts/officialTexts.ts';
import * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import {
  MOUNT_SLOT_TYPES,
  runtimeViewLabel,
  slotLabelOf,
  viewsForSlot,
} from '#studio/player-extensibility/mounts/slots.ts';
import { type BuiltinRenderTarget, RENDER_TARGET_BUILTINS } from '#studio/state/view/renderTarget.ts';

/**
 * Gives the work's own and official extensions one shape, so that the target lookup and the menu
 * can treat them alike; only `group` tells them apart.
 */
export interface InspectSource {
  id: string;
  name: string;
  /** Absent for the work's own extensions. */
  group?: OfficialExtensionDefinition['group'];
  views: readonly PloqExtensionView[];
  /**
   * Empty for an official extension that the work has no record of.
   */
  bindings: readonly PloqExtensionBinding[];
  /** The settings of a view as its pane shows them: the stored value, else the default, else undefined. */
  settingsOf: (viewId: string) => Record<string, unknown>;
}

export interface InspectedView {
  source: InspectSource;
  view: PloqExtensionView;
}

export interface RenderTargetEntry extends DropdownMenuItem {
  label?: string;
  /** A view's readable name, since its label may be only its id. */
  description?: string;
  children?: RenderTargetEntry[];
}

/** Lists the extensions and their views. The work's own come first, so they win over an official one of the same id. */
export function listInspectSources(
  work: Pick<PloqSnapshot, 'runtimeExtensions' | 'officialExtensions'>,
): InspectSource[] {
  // Only an explicit `false` hides an extension; one without the field is listed.
  const own = (work.runtimeExtensions ?? []).filter(({ enabled }) => enabled !== false);
  return [
    ...own.map((extension) => {
      const { id, views, bindings } = extension;
      // Reads from the extension captured here, so a source answers with the settings of the work
      // it was listed from. After a change, the sources have to be listed again.
      const settingsOf = (viewId: string) => fillIn(readViewSchema(extension, viewId), extension.viewConfigs[viewId]);
      return { id, name: runtimeExtensionDisplayName(extension), views, bindings, settingsOf };
    }),
    ...listOfficialExtensions()
      .filter(({ views }) => views.length > 0)
      .map((definition) => {
        const { id, group, views } = definition;
        // Official extensions keep the settings of a view in its binding, so `settingsOf` below
        // looks there and not in `viewConfigs`.
        const bindings = work.officialExtensions?.find((record) => record.id === id)?.bindings ?? [];
        const settingsOf = (viewId: string) =>
          fillIn(
            officialViewSchema(definition, viewId),
            RuntimeExtensionService.findViewBinding(bindings, viewId)?.config,
          );
        return { id, name: officialName(translate, definition), group, views, bindings, settingsOf };
      }),
  ];
}

/**
 * A view's own schema comes first. The schema of the whole extension is used only if there is a
 * single view; with two views and no schemas per view, both get an empty one.
 */
export const officialViewSchema = (
  { views, configSchema, viewConfigSchemas }: OfficialExtensionDefinition,
  viewId: string,
): ConfigSchema => viewConfigSchemas?.[viewId] ?? (views.length === 1 ? configSchema : undefined) ?? {};

/**
 * The result has exactly the keys of the schema. With the fields `size` (default 2) and `color`
 * (no default), the stored `{ size: 0, old: 1 }` gives `{ size: 0, color: undefined }`: `old` is
 * dropped and 0 is kept, since `??` replaces only null and undefined.
 */
const fillIn = (schema: ConfigSchema, stored: Record<string, unknown> = {}) =>
  Object.fromEntries(
    Object.entries(schema).map(([key, field]) => [
      key,
      stored[key] ?? ('default' in field ? field.default : undefined),
    ]),
  );

/** Finds the view that a target names. Without a view's id, it is the extension's first. */
export function resolveInspectViewTarget(target: string, sources: readonly InspectSource[]): InspectedView | undefined {
  // A target that isn't an extension's yields no token; no source then matches and the result is
  // undefined.
  const token = parseExtensionModuleToken(target);
  const source = sources.find(({ id }) => id === token?.extensionId);
  const view = source?.views.find(({ id }) => !token?.viewId || id === token.viewId);
  return source && view && { source, view };
}

/**
 * Slots without an entry, such as `modal` and `interaction`, lead to `starchart` in
 * `fallbackRenderTarget`.
 */
const TARGET_OF_SLOT: Partial<Record<PloqExtensionSlot, BuiltinRenderTarget>> = {
  entry: 'entryPage',
  hudItem: 'controlBar',
  overlay: 'overlayStage',
  'module:chapterList': 'chapterList',
};

/** The target to show instead if the given one is a view that is gone; else undefined. */
export function fallbackRenderTarget(
  target: string,
  sources: readonly InspectSource[],
): BuiltinRenderTarget | undefined {
  // Targets of the player's own pages and views that still resolve need no replacement.
  if (!target.startsWith('ext:') || resolveInspectViewTarget(target, sources)) return undefined;
  const extensionId = parseExtensionModuleToken(target)?.extensionId;
  // The extension may still be there without the view that was named. Its first view then decides:
  // a `hudItem` leads to `controlBar`. If the extension itself is gone, there is no slot and the
  // result is `starchart`.
  const slot = sources.find(({ id }) => id === extensionId)?.views[0]?.slot;
  return (slot && TARGET_OF_SLOT[slot]) ?? 'starchart';
}

/**
 * The order of the keys is the order of the groups in the menu, which walks them with
 * `Object.keys`.
 */
const OFFICIAL_GROUPS = { core: '引擎基础能力', interaction: '交互玩法', commerce: '商业与解锁' };

export const officialGroupLabel = (group: keyof typeof OFFICIAL_GROUPS, t: TranslateFn): string =>
  t(`extensions.builtin.cat_${group}`, OFFICIAL_GROUPS[group]);

export function buildRenderTargetMenuEntries(sources: readonly InspectSource[], t: TranslateFn): RenderTargetEntry[] {
  // Called with undefined, it collects the work's own extensions, as they have no group. Names are
  // compared across all sources, so an own and an official extension both called `Map` with the
  // ids `a` and `b` become `Map（a）` and `Map（b）`.
  const entriesOf = (group: string | undefined): RenderTargetEntry[] =>
    sources
      .filter((source) => source.group === group)
      .map(({ id, name, views }) => ({
        id: `ext:${id}`,
        label: sources.filter((other) => other.name === name).length > 1 ? `${name}（${id}）` : name,
        children: buildViewMenuChildren(id, views),
      }));
  const official = (Object.keys(OFFICIAL_GROUPS) as (keyof typeof OFFICIAL_GROUPS)[]).flatMap((group) =>
    underHeader(`official-group:${group}`, officialGroupLabel(group, t), entriesOf(group)),
  );
  // A submenu without children is left out, and the separator is added only if one of the two
  // remains.
  const submenus = [
    {
      id: 'builtin:official-extensions',
      label: t('starchart.viewport.group_official', '官方扩展'),
      children: official,
    },
    {
      id: 'builtin:third-party-extensions',
      label: t('starchart.viewport.group_third_party', '第三方扩展'),
      children: entriesOf(undefined),
    },
  ].filter(({ children }) => children.length > 0);
  return [
    ...RENDER_TARGET_BUILTINS.map(({ id, labelKey, label }) => ({ id, label: t(labelKey, label) })),
    ...(submenus.length > 0 ? [{ id: 'separator:extensions', separator: true }, ...submenus] : []),
  ];
}

/**
 * Puts the header beside its entries on the same level, not above them as a parent, and leaves it
 * out when there is nothing to head.
 */
const underHeader = (id: string, label: string, entries: RenderTargetEntry[]): RenderTargetEntry[] =>
  entries.length > 0 ? [{ id, label, header: true }, ...entries] : [];

function buildViewMenuChildren(extensionId: string, views: readonly PloqExtensionView[]): RenderTargetEntry[] {
  const entryOf = (view: PloqExtensionView, label: string) => ({
    id: extControlItemId(extensionId, view.id),
    label,
    description: runtimeViewLabel(view),
  });
  // Views that share one slot form a flat list with readable labels. Two `hudItem` views and an
  // `overlay` make two slots, so they are grouped under slot headers in the order of
  // MOUNT_SLOT_TYPES, with the view ids as labels.
  if (new Set(views.map(({ slot }) => slot)).size < 2)
    return views.map((view) => entryOf(view, runtimeViewLabel(view)));
  return MOUNT_SLOT_TYPES.flatMap((slot) =>
    underHeader(
      `group:${extensionId}:${slot}`,
      slotLabelOf(slot),
      viewsForSlot(views, slot).map((view) => entryOf(view, view.id)),
    ),
  );
}

/** The menu path to a target, or the target's id if the menu doesn't hold it. */
export function describeRenderTarget(entries: readonly RenderTargetEntry[], target: string): string {
  // Parents add their `label` and the target itself its `description`: a view described as `Bar`
  // in the extension `Map` of the submenu `X` gives `X · Map · Bar`. Headers are siblings without
  // children, so they add nothing. `label` must be destructured before `description`, whose
  // default it is.
  const pathsIn = (level: readonly RenderTargetEntry[]): string[] =>
    level.flatMap(({ id, label = '', description = label, children = [] }) =>
      id === target ? [description] : pathsIn(children).map((path) => `${label} · ${path}`),
    );
  // If an id occurs more than once, the first path in menu order wins.
  return pathsIn(entries)[0] ?? target;
}
