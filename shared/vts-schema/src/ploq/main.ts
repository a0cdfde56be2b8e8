import { z } from 'zod';
import { PLOQ_OFFICIAL_EXTENSIONS_PATH, PLOQ_RUNTIME_EXTENSIONS_PATH } from './bundle-entries.ts';
import { type PloqChapter, PloqConnectionSchema } from './chapter.ts';
import { PloqCommercialSchema } from './commercial.ts';
import { ControlLayoutSchema, PloqEscapeDialogRefSchema } from './control-layout.ts';
import type { ViewResultVariables } from './extension-config.ts';
import type { PloqOfficialExtension, PloqRuntimeExtension } from './extensions.ts';
import { PloqLoadingScreenSchema } from './loading-screen.ts';
import type { PloqResources } from './resources.ts';
import { createDefaultThemes, PloqThemeSchema } from './theme.ts';
import type { PloqVariablesFile } from './variables.ts';
import { freeMap } from './reading.ts';

const PloqScreenOrientationSchema = z.enum(['landscape', 'portrait']);
export type PloqScreenOrientation = z.infer<typeof PloqScreenOrientationSchema>;

/** Invalid values silently become defaults, against the rules of `reading.ts`: they aren't worth a warning. */
export const PloqLongPressSpeedSchema = z
  .object({
    enabled: z.boolean().catch(true),
    rate: z.literal([1.25, 1.5, 2]).catch(1.5),
  })
  .catch(() => ({ enabled: true, rate: 1.5 as const }));

const PloqBriefSchema = z.object({
  premise: z.string(),
  genres: z.array(z.string()),
  audience: z.string(),
  tone: z.string(),
  lengthHint: z.string(),
  notes: z.string().default(''),
});

const PloqBibleEntrySchema = z.object({
  id: z.string(),
  category: z.enum(['character', 'world', 'setting', 'prop', 'relationship']),
  name: z.string(),
  description: z.string(),
});

const PloqMetaSchema = z.object({
  schemaVersion: z.string(),
  kind: z.literal('kestrin-interactive-play-snapshot'),
  /** Also the key of the viewers' saves. */
  bundleId: z.string().regex(/^[A-Za-z0-9_-]{1,128}$/, 'bundleId 只能包含字母、数字、下划线和连字符（1-128 位）'),
  createdAt: z.string(),
  generator: z.string().optional(),
  title: z.string(),
  contentType: z.string(),
  authoringMode: z.string(),
  sourceMode: z.string(),
  status: z.string(),
  graphVariant: z.string(),
  screenOrientation: PloqScreenOrientationSchema.default('portrait'),
  longPressSpeed: PloqLongPressSpeedSchema,
  permissions: z.array(z.string()).default([]),
  /** No longer used. Kept for compatibility. */
  showProgressBar: z.boolean().default(true),
  gameCoverAssetId: z.string().default(''),
  gameVideoAssetId: z.string().default(''),
  brief: PloqBriefSchema,
  logline: z.string(),
  synopsisText: z.string(),
  bible: z.array(PloqBibleEntrySchema),
});
export type PloqMeta = z.infer<typeof PloqMetaSchema>;

/** Names a bundle entry together with the checksum of its text. */
export const PloqEntryRef = z.object({ path: z.string(), checksum: z.string() });
export type PloqEntryRef = z.infer<typeof PloqEntryRef>;

const PloqChapterRefSchema = z.object({
  index: z.number(),
  unitId: z.string(),
  label: z.string(),
  title: z.string(),
  path: z.string(),
  checksum: z.string(),
});
export type PloqChapterRef = z.infer<typeof PloqChapterRefSchema>;

/** The root manifest "main.json", which names every other entry of the bundle. */
export const PloqMainSchema = z.object({
  meta: PloqMetaSchema,
  chapters: z.array(PloqChapterRefSchema),
  /** Connections whose ends lie in different chapters. */
  globalConnections: z.array(PloqConnectionSchema).default([]),
  globalEndpoints: z.array(z.unknown()).default([]),
  variables: PloqEntryRef,
  markdown: PloqEntryRef,
  resources: PloqEntryRef.optional(),
  runtimeExtensions: PloqEntryRef.extend({ path: z.literal(PLOQ_RUNTIME_EXTENSIONS_PATH) }).optional(),
  officialExtensions: PloqEntryRef.extend({ path: z.literal(PLOQ_OFFICIAL_EXTENSIONS_PATH) }).optional(),
  /** If no theme of a node type is marked active, the first one applies. */
  themes: z.array(PloqThemeSchema).default(createDefaultThemes),
  /** System permissions that the work needs, such as "record" for the microphone. */
  permissions: z.array(z.string()).default([]),
  loadingScreen: PloqLoadingScreenSchema.optional(),
  commercial: PloqCommercialSchema.optional(),
  controlLayout: ControlLayoutSchema.optional(),
  /** Whether the player's controls reappear when a surface closes. With "immersive", the default, only if paused. */
  controlsAfterSurface: z.enum(['immersive', 'restore-on-return']).optional(),
  escapeDialog: PloqEscapeDialogRefSchema.optional(),
  /** Checksums by entry path, for every entry except "main.json" itself. */
  checksums: freeMap(z.string()),
});
export type PloqMain = z.infer<typeof PloqMainSchema>;

/** The work in memory. `chapters` has the same order as the references in `main.chapters`. */
export interface PloqSnapshot {
  main: PloqMain;
  variables: PloqVariablesFile;
  markdown: string;
  chapters: PloqChapter[];
  resources?: PloqResources;
  runtimeExtensions?: PloqRuntimeExtension[];
  officialExtensions?: PloqOfficialExtension[];
  /** The official extensions' result variables, by extension and view. Never stored. */
  officialViewResultVariables?: Record<string, ViewResultVariables>;
}
