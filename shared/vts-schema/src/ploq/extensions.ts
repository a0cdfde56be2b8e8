/** The player-side extensions of a work. Runtime ones have their code in the work, official ones in the player. */
import { z } from 'zod';
import { OFFICIAL_SURFACE_CHAPTERS, OFFICIAL_SURFACE_STARMAP } from './bundle-entries.ts';
import { assertEngineRangeCompatible } from './engine-range.ts';
import { ConfigSchemaZ, ViewConfigSchemasZ, ViewResultVariablesZ } from './extension-config.ts';
import { freeMap } from './reading.ts';
import { isPlainObject } from '../normalizers/schemaSalvage.ts';

const requiredText = z.string().min(1);
const textMap = freeMap(z.string());
const settings = freeMap(z.unknown());
const sha256Digest = z.string().regex(/^[0-9a-f]{64}$/);

/** Mounts a view, or every view of the extension if `viewId` is absent. */
export const PloqExtensionBindingSchema = z.object({
  id: requiredText,
  viewId: z.string().optional(),
  /** The interaction node that an interaction view is mounted on. */
  nodeId: z.string().optional(),
  config: settings.default({}),
  enabled: z.boolean().default(true),
});
export type PloqExtensionBinding = z.infer<typeof PloqExtensionBindingSchema>;

/** "ext.<publisher>.<name>". */
const OFFICIAL_EXTENSION_ID_RE = /^ext\.[a-z0-9][a-z0-9-]*\.[a-z0-9][a-z0-9-]*$/;

/** An extension built into the player. The work stores how it is used, but not its code. */
export const PloqOfficialExtensionSchema = z.object({
  id: z.string().regex(OFFICIAL_EXTENSION_ID_RE, '官方扩展 id 必须形如 ext.<publisher>.<name>（小写 + 连字符）'),
  /** The version of the extension that the work was made with. */
  version: requiredText,
  enabled: z.boolean().default(true),
  bindings: z.array(PloqExtensionBindingSchema).default([]),
});
export type PloqOfficialExtension = z.infer<typeof PloqOfficialExtensionSchema>;

export const PloqOfficialExtensionsSchema = z.array(PloqOfficialExtensionSchema).default([]);

/** The functions of the player that an extension can ask to use. */
export const PloqExtensionCapabilitySchema = z.enum([
  'variables.write',
  'interaction.submit',
  'story.jump',
  'story.rewind',
  'story.restart',
  'save.manage',
  'media.control',
  'media.capture',
  'storage.project',
  'surface.open',
]);
export type PloqExtensionCapability = z.infer<typeof PloqExtensionCapabilitySchema>;

const PloqExtensionSlotSchema = z.enum([
  'entry',
  'overlay',
  'interaction',
  // The two module slots are the older way to replace the official star chart and chapter list as a whole.
  'module:starchart',
  'module:chapterList',
  'hudItem',
  'modal',
  'drawer',
]);
export type PloqExtensionSlot = z.infer<typeof PloqExtensionSlotSchema>;

const PloqExtensionButtonSchema = z.object({
  /** The button's width, in cells of the button row. */
  span: z.int().min(1).max(3).optional(),
  kind: z.enum(['icon', 'label', 'image', 'custom']).optional(),
  tone: z.enum(['default', 'accent']).optional(),
  /** The looks that an author may choose among; absent allows all. */
  modes: z
    .array(z.enum(['icon', 'texture', 'custom']))
    .min(1)
    .optional(),
  defaults: z
    .object({ icon: requiredText.optional(), label: z.string().optional(), texture: requiredText.optional() })
    .optional(),
});
export type PloqExtensionButton = z.infer<typeof PloqExtensionButtonSchema>;

const PloqExtensionViewSchema = z.object({
  id: requiredText,
  slot: PloqExtensionSlotSchema,
  /** The surface that a HUD button opens. */
  opens: requiredText.optional(),
  button: PloqExtensionButtonSchema.optional(),
  /** Id of a pop-up's surface; absent means the view id. */
  surface: requiredText.optional(),
  lane: z.enum(['content', 'system']).optional(),
  presentation: z.enum(['fullscreen', 'sheet', 'drawer']).optional(),
  interactionPresentation: z.enum(['fullscreen', 'inline']).optional(),
  /** "hud" overlays are hidden while a pop-up is open, "fullscreen" ones lie above it. */
  overlayLayer: z.enum(['hud', 'fullscreen']).optional(),
  /** Stands in for a binding's missing `nodeId` in the studio's checks. Players ignore it. */
  interactionId: z.string().optional(),
  /** Sorts newly mounted HUD buttons, smaller numbers first. */
  order: z.number().optional(),
  help: z.string().optional(),
});
export type PloqExtensionView = z.infer<typeof PloqExtensionViewSchema>;

/** The extension's source files, from which the studio can restore a lost source folder. */
const PloqExtensionSourceSchema = z.object({
  kind: z.literal('ordinary').default('ordinary'),
  channel: z.enum(['agent', 'dev', 'installed']),
  entry: requiredText,
  directory: z
    .string()
    .regex(/^extensions-dev\/[A-Za-z0-9_-][A-Za-z0-9_.-]*$/)
    .optional(),
  files: freeMap(z.object({ encoding: z.enum(['utf8', 'base64']), content: z.string() })),
  digest: sha256Digest,
});

/** Fields that a runtime extension's record and its manifest share. */
const declarations = {
  /** For each media file of the extension, the asset in the work's pool that holds it. */
  assets: textMap.default({}),
  dependencies: textMap.default({}),
  engineRange: z.string().optional(),
  dependencyLock: z.string().optional(),
  configSchema: ConfigSchemaZ,
  viewConfigSchemas: ViewConfigSchemasZ,
  viewResultVariables: ViewResultVariablesZ,
};

const RuntimeExtensionMembersSchema = z.object({
  id: requiredText,
  version: requiredText,
  enabled: z.boolean().default(true),
  code: requiredText,
  css: z.string().default(''),
  /** SHA-256 of the compact JSON text of {code, css}. */
  digest: sha256Digest,
  ...declarations,
  /** The settings of views, by view id. New mounts start with them. */
  viewConfigs: freeMap(settings).default({}),
  trust: z.literal('unknown').default('unknown'),
  capabilities: z.array(PloqExtensionCapabilitySchema).default([]),
  views: z.array(PloqExtensionViewSchema).default([]),
  bindings: z.array(PloqExtensionBindingSchema).default([]),
  source: PloqExtensionSourceSchema,
});

/** An extension whose compiled code and sources the work carries. */
export const PloqRuntimeExtensionSchema = RuntimeExtensionMembersSchema.superRefine((extension, context) => {
  const report: Report = (path, message) => context.addIssue({ code: 'custom', path, message });
  extension.views.forEach((view, index) =>
    checkSlotMembers(view, (member, text) => report(['views', index, member], text)),
  );
  checkResultVariables(extension, report);
  checkSurfaces(extension.views, report);
  try {
    assertEngineRangeCompatible(extension.engineRange);
  } catch (error) {
    report(['engineRange'], (error as Error).message);
  }
});
export type PloqRuntimeExtension = z.infer<typeof PloqRuntimeExtensionSchema>;

export const PloqRuntimeExtensionsSchema = z.array(PloqRuntimeExtensionSchema).default([]);

/** Reads the manifest from the extension's sources. Undefined if missing or broken: the compiler reports mistakes. */
export function readExtensionManifest({
  source,
}: Pick<PloqRuntimeExtension, 'source'>): Record<string, unknown> | undefined {
  const file = source.files['manifest.json'];
  if (file?.encoding !== 'utf8') return undefined;
  try {
    const manifest: unknown = JSON.parse(file.content);
    return isPlainObject(manifest) ? manifest : undefined;
  } catch {
    return undefined;
  }
}

export function runtimeExtensionDisplayName(extension: Pick<PloqRuntimeExtension, 'id' | 'source'>): string {
  const name = readExtensionManifest(extension)?.name;
  return (typeof name === 'string' && name.trim()) || extension.id;
}

/** Removes the sources, which may have many megabytes. Players need only the manifest. */
export function withoutSources(extension: PloqRuntimeExtension): PloqRuntimeExtension {
  const manifest = extension.source.files['manifest.json'];
  return { ...extension, source: { ...extension.source, files: manifest ? { 'manifest.json': manifest } : {} } };
}

/** Makes a small record for comparing extensions, with digests in place of code and sources. */
export function extensionFingerprint({ code: _code, css: _css, source, ...rest }: PloqRuntimeExtension) {
  return { ...rest, source: source.digest };
}

type Report = (path: (string | number)[], message: string) => void;

function checkSlotMembers(view: PloqExtensionView, report: (member: string, message: string) => void): void {
  const { id, slot } = view;
  const isPopup = slot === 'modal' || slot === 'drawer';
  const has = (...members: (keyof PloqExtensionView)[]) => members.some((member) => view[member] !== undefined);
  if (has('overlayLayer') && slot !== 'overlay') {
    report('overlayLayer', `OVERLAY_LAYER_SLOT_MISMATCH: overlayLayer 只能用于 overlay 挂载位（${id} 是 ${slot}）`);
  }
  if (has('opens') && slot !== 'hudItem') {
    report('opens', `OPENS_SLOT_MISMATCH: opens 只能用于 hudItem（${id} 是 ${slot}）`);
  }
  if (has('button') && slot !== 'hudItem') {
    report('button', `BUTTON_SLOT_MISMATCH: button 只能用于 hudItem（${id} 是 ${slot}）`);
  }
  if (has('surface', 'lane', 'presentation') && !isPopup) {
    const message = `surface/lane/presentation 只能用于 modal/drawer（${id} 是 ${slot}）`;
    report('surface', `SURFACE_FIELD_SLOT_MISMATCH: ${message}`);
  }
  if (has('lane') && slot !== 'modal') {
    report('lane', `LANE_SLOT_MISMATCH: lane 只能用于 modal（${id} 是 ${slot}）`);
  }
}

function checkResultVariables(
  { views, viewResultVariables = {} }: z.infer<typeof RuntimeExtensionMembersSchema>,
  report: Report,
): void {
  for (const viewId of Object.keys(viewResultVariables)) {
    const slot = views.find((view) => view.id === viewId)?.slot;
    const path = ['viewResultVariables', viewId];
    if (!slot) {
      report(path, `RESULT_VARIABLES_VIEW_NOT_FOUND: viewResultVariables 引用了不存在的视图 ${viewId}`);
    } else if (slot !== 'interaction') {
      const message = `viewResultVariables 只能声明在 interaction 视图（${viewId} 是 ${slot}）`;
      report(path, `RESULT_VARIABLES_SLOT_MISMATCH: ${message}`);
    }
  }
}

function checkSurfaces(views: readonly PloqExtensionView[], report: Report): void {
  const owners = new Map<string, string>();
  views.forEach((view, index) => {
    const surface = ownedSurface(view);
    if (surface === undefined) return;
    const owner = owners.get(surface);
    if (owner === undefined) {
      owners.set(surface, view.id);
    } else if (view.slot === 'modal' || view.slot === 'drawer') {
      const message = `同一扩展内 surface 重复（${surface} 已被 ${owner} 占用）`;
      report(['views', index, 'surface'], `SURFACE_DUPLICATE: ${message}`);
    }
  });
  views.forEach(({ id, opens }, index) => {
    if (opens === undefined || owners.has(opens)) return;
    const message = `hudItem ${id} 指向了本扩展未声明的 surface：${opens}`;
    report(['views', index, 'opens'], `OPENS_UNKNOWN_SURFACE: ${message}`);
  });
}

function ownedSurface({ id, slot, surface = id }: PloqExtensionView): string | undefined {
  if (slot === 'module:starchart') return OFFICIAL_SURFACE_STARMAP;
  if (slot === 'module:chapterList') return OFFICIAL_SURFACE_CHAPTERS;
  return slot === 'modal' || slot === 'drawer' ? surface : undefined;
}

const RuntimeExtensionManifestRuntimeSchema = z.object({
  entry: requiredText,
  /** Unknown names are accepted here, and refused when the extension is compiled. */
  capabilities: z.array(z.string()).optional(),
  ...declarations,
});

export const RuntimeExtensionManifestSchema = z.object({
  id: requiredText,
  name: z.string().optional(),
  version: z.string().optional(),
  runtime: RuntimeExtensionManifestRuntimeSchema,
});

/** The tags that say where an extension can appear. */
export const EXTENSION_SLOT_TAGS = [
  'entry',
  'interaction',
  'starchart',
  'chapters',
  'button',
  'popup',
  'overlay',
] as const;
export type ExtensionSlotTag = (typeof EXTENSION_SLOT_TAGS)[number];

export function deriveExtensionSlotTags(
  views: readonly Pick<PloqExtensionView, 'slot' | 'surface'>[],
): ExtensionSlotTag[] {
  const tags = new Set(views.flatMap(slotTagsOf));
  return EXTENSION_SLOT_TAGS.filter((tag) => tags.has(tag));
}

function slotTagsOf({ slot, surface }: Pick<PloqExtensionView, 'slot' | 'surface'>): ExtensionSlotTag[] {
  switch (slot) {
    case 'entry':
    case 'interaction':
    case 'overlay':
      return [slot];
    case 'hudItem':
      return ['button'];
    case 'module:starchart':
      return ['starchart'];
    case 'module:chapterList':
      return ['chapters'];
    case 'modal':
    case 'drawer':
      if (surface === OFFICIAL_SURFACE_STARMAP) return ['popup', 'starchart'];
      return surface === OFFICIAL_SURFACE_CHAPTERS ? ['popup', 'chapters'] : ['popup'];
  }
}
