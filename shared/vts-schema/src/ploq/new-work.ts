/*
 * Builds a complete new work in memory, with one chapter and one scene. The chapter, the variables
 * and the resources pass through their schemas first, then their JSON texts are hashed, and the
 * manifest takes up the hashes. The loading screen comes last, since it depends on the orientation
 * that the manifest's schema fills in.
 */
import { sha256Hex } from '../checksum.ts';
import {
  MINIMAL_CHAPTER_PATH,
  MINIMAL_MARKDOWN_PATH,
  MINIMAL_RESOURCES_PATH,
  MINIMAL_VARIABLES_PATH,
} from './bundle-entries.ts';
import { PloqChapterSchema } from './chapter.ts';
import { CONTROL_ITEM_EVIDENCE, CONTROL_ITEM_STARMAP, HUD_MIN_TOP_DEFAULT } from './control-layout.ts';
import { createDefaultLoadingScreen } from './loading-screen.ts';
import { PloqMainSchema, type PloqSnapshot } from './main.ts';
import { createEmptyPloqResources, PloqResourcesSchema } from './resources.ts';
import { PloqSceneSchema } from './scene.ts';
import { createDefaultThemes, type PloqTheme } from './theme.ts';
import { PloqVariablesFileSchema } from './variables.ts';

/** `crypto` is missing from some hosts, and `randomUUID` from pages that were not loaded securely. */
const { crypto } = globalThis as { crypto?: { randomUUID?: () => string } };

export function generateDraftBundleId(): string {
  // Stays undefined if either the object or the method is missing, which selects the fallback
  // below.
  const uuid = crypto?.randomUUID?.().replaceAll('-', '').slice(0, 16);
  // Uses only letters, digits and hyphens, as the pattern of `bundleId` in `main.ts` demands.
  return `draft-${Date.now().toString(36)}-${uuid ?? randomDigits() + randomDigits()}`;
}

function randomDigits(): string {
  // Skips the leading "0." and takes up to eight digits. Short fractions give fewer: 0.5 is "0.i"
  // in base 36 and yields just "i".
  return Math.random().toString(36).slice(2, 10);
}

function currentIsoTimestamp(): string {
  return new Date().toISOString();
}

/**
 * Its type is also that of `NewWork.opening`, so a caller who passes an opening must give all four
 * texts.
 */
const OPENING = { chapter: '第一章 序章', scene: '开场', slugline: '故事从这里开始', exit: '场景结束' };

interface NewWork {
  bundleId?: string | undefined;
  title?: string | undefined;
  /** Texts for the first chapter, its scene and the exit of that scene. */
  opening?: typeof OPENING;
}

/** Creates a work that has one chapter with an opening scene. */
export function createMinimalPloqSnapshot(overrides: NewWork = {}): PloqSnapshot {
  const { opening = OPENING } = overrides;
  // Shared by the chapter and its reference in the manifest, so that the two can't disagree.
  const chapterIdentity = { index: 0, unitId: '1', label: 'prologue', title: opening.chapter };
  const chapter = PloqChapterSchema.parse({
    ...chapterIdentity,
    scenes: [createEntryScene(opening)],
    interactions: [],
    connections: [],
  });
  const variables = PloqVariablesFileSchema.parse({ importantInfo: [], props: [] });
  const resources = PloqResourcesSchema.parse(createEmptyPloqResources());
  const markdown = '';

  // The hashes cover the parsed records as JSON indented by two spaces. Whoever writes the entries
  // must produce exactly this text, or the checksums won't match.
  const checksums = {
    [MINIMAL_VARIABLES_PATH]: sha256Hex(JSON.stringify(variables, null, 2)),
    [MINIMAL_MARKDOWN_PATH]: sha256Hex(markdown),
    [MINIMAL_RESOURCES_PATH]: sha256Hex(JSON.stringify(resources, null, 2)),
    [MINIMAL_CHAPTER_PATH]: sha256Hex(JSON.stringify(chapter, null, 2)),
  };
  // Takes the checksum from the table above, so a reference and `checksums` agree for each path.
  const entry = (path: keyof typeof checksums) => ({ path, checksum: checksums[path] });
  const themes = createDefaultThemes().map(withRoomyOptions);

  // Keys left out here get the schema's defaults, such as "portrait" for `screenOrientation`. The
  // themes must be passed, or the schema would supply them without the larger options.
  const main = PloqMainSchema.parse({
    meta: {
      schemaVersion: '1.0',
      kind: 'kestrin-interactive-play-snapshot',
      bundleId: overrides.bundleId ?? generateDraftBundleId(),
      createdAt: currentIsoTimestamp(),
      generator: 'vantoro-ai-studio',
      title: overrides.title ?? '未命名作品',
      contentType: 'interactive-narrative',
      authoringMode: 'manual',
      sourceMode: 'scratch',
      status: 'draft',
      graphVariant: 'scene-first',
      brief: { premise: '', genres: [], audience: '', tone: '', lengthHint: '短片' },
      logline: '',
      synopsisText: '',
      bible: [],
    },
    chapters: [{ ...chapterIdentity, ...entry(MINIMAL_CHAPTER_PATH) }],
    globalConnections: [],
    globalEndpoints: [],
    variables: entry(MINIMAL_VARIABLES_PATH),
    markdown: entry(MINIMAL_MARKDOWN_PATH),
    resources: entry(MINIMAL_RESOURCES_PATH),
    themes,
    controlLayout: {
      hudItems: [CONTROL_ITEM_EVIDENCE, CONTROL_ITEM_STARMAP],
      overlays: [],
      hudStyle: { size: 'm', gap: 8, minTop: HUD_MIN_TOP_DEFAULT },
    },
    checksums,
  });
  // No checksum covers the manifest itself, so adding the screen after hashing invalidates
  // nothing.
  main.loadingScreen = createDefaultLoadingScreen(main.themes, main.meta.screenOrientation);

  return { main, variables, markdown, chapters: [chapter], resources, runtimeExtensions: [] };
}

/** Enlarges a theme's option buttons: the default ones hold only a few characters, and touch the picture's edge. */
export function withRoomyOptions(theme: PloqTheme): PloqTheme {
  // Themes of other node types come back as the same object. An interaction theme is copied along
  // its changed path, so the argument stays unmodified.
  if (theme.nodeType !== 'interaction') return theme;
  const optionsAnchor = { ...theme.layout.optionsAnchor, offset: -32 };
  return {
    ...theme,
    layout: { ...theme.layout, optionsAnchor, optionWidth: 180, optionHeight: 48, optionFontSize: 16 },
  };
}

/** Creates the opening scene. It needs a handle at its end, since connections start at handles. */
function createEntryScene({ scene, slugline, exit }: typeof OPENING) {
  // The handle's timestamp 0 is the end of the scene because `totalDuration` is 0 as well.
  return PloqSceneSchema.parse({
    id: 'scene-entry',
    unitId: '1',
    number: '1',
    label: scene,
    slugline,
    characters: [],
    totalDuration: 0,
    handles: [{ id: 'handle-entry-end', timestamp: 0, label: exit }],
    isEntry: true,
    endingType: 'victory',
  });
}
