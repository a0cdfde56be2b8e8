/** Brings stored loading screens of any age to what they are today: a stage and nothing else. */
import { readInteractionLayout, resolveInteractionLayout } from '../ploq/interaction-layout.ts';
import { createDefaultLoadingScreen, type PloqLoadingScreen, PloqLoadingScreenSchema } from '../ploq/loading-screen.ts';
import { type StageEntity, StageEntitySchema, type UniversalStageData } from '../ploq/stage.ts';
import { buttonVisualFromThemes, type PloqTheme, resolveActiveTheme } from '../ploq/theme.ts';
import { isPlainObject } from './schemaSalvage.ts';
import { normalizeUniversalStageData } from './stageNormalizer.ts';

/** The themes and the orientation may come from a manifest that has not been read yet. */
export function normalizeLoadingScreen(raw: unknown, themes: unknown, orientation?: unknown): PloqLoadingScreen {
  if (!isPlainObject(raw)) {
    return createDefaultLoadingScreen(undefined, orientation === 'landscape' ? 'landscape' : 'portrait');
  }
  const stage = normalizeUniversalStageData(raw.stage) ?? {};
  const reading = PloqLoadingScreenSchema.safeParse({ stage, inheritTheme: raw.inheritTheme === true });
  // A damaged stage goes on as it is: reading the manifest removes what is wrong with it, and says so.
  if (!reading.success) return { stage: addLegacyBackground(stage, raw.background) as UniversalStageData };
  const screen = applyLoadingScreenTheme(healDefaultLoadingScreenSizing(reading.data), readActiveTheme(themes));
  return { stage: addLegacyBackground(screen.stage, raw.background) };
}

/** The active theme as far as it matters here, which is its layout. */
function readActiveTheme(themes: unknown): PloqTheme[] {
  const theme = resolveActiveTheme(themes as PloqTheme[]);
  const layout = readInteractionLayout(theme?.layout);
  return theme && layout ? [{ ...theme, layout }] : [];
}

/** Gives a screen that once followed the theme that theme's look for good. */
function applyLoadingScreenTheme(
  screen: PloqLoadingScreen,
  themes: readonly PloqTheme[] | undefined,
): PloqLoadingScreen {
  if (screen.inheritTheme !== true) return screen;
  const face = buttonVisualFromThemes(themes);
  const title = resolveInteractionLayout(resolveActiveTheme(themes)?.layout);
  const entities = screen.stage.entities.map((entity): StageEntity => {
    const { type, visual, progress } = entity;
    if (type !== 'button' && type !== 'counter' && type !== 'progress') return entity;
    const isLabel = type === 'counter' || (type === 'button' && entity.ignoreEvents);
    return {
      ...entity,
      visual: isLabel
        ? {
            ...visual,
            fontSize: title.titleFontSize,
            fontColor: title.titleTextColor,
            textAlign: title.titleTextAlign,
            backgroundType: 'none',
            borderWidth: 0,
          }
        : { ...visual, ...face, text: visual.text },
      ...(progress && { progress: { ...progress, fillColor: '' } }),
    };
  });
  return { stage: { ...screen.stage, entities } };
}

/** Equal in every member that has a value, in any order. */
function sameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || a === null || typeof b !== 'object' || b === null) return false;
  if (Array.isArray(a) !== Array.isArray(b)) return false;
  const left = Object.entries(a).filter(([, value]) => value !== undefined);
  const right = new Map(Object.entries(b).filter(([, value]) => value !== undefined));
  return left.length === right.size && left.every(([key, value]) => right.has(key) && sameValue(value, right.get(key)));
}

/** The first entities of the default screen are its controls. */
const CONTROLS = 5;

/**
 * Older versions stored the default screen with controls that scale with the device. Exactly such screens get the fixed
 * sizes of today; a screen that its author has touched stays as it is.
 */
function healDefaultLoadingScreenSizing(screen: PloqLoadingScreen): PloqLoadingScreen {
  const { entities, orientation } = screen.stage;
  if (screen.inheritTheme || screen.background) return screen;
  const today = createDefaultLoadingScreen(undefined, orientation).stage.entities;
  if (entities.length !== today.length) return screen;

  const isOlderDefault = [true, false].some((lockAspectRatio) =>
    sameValue(
      entities,
      today.map((entity, position) =>
        position < CONTROLS
          ? { ...entity, transform: { ...entity.transform, fixedSize: undefined, lockAspectRatio } }
          : entity,
      ),
    ),
  );
  if (!isOlderDefault) return screen;
  const healed = entities.map((entity, position) =>
    position < CONTROLS ? { ...entity, transform: { ...today[position]!.transform } } : entity,
  );
  return { ...screen, stage: { ...screen.stage, entities: healed } };
}

/** Puts the single background that older versions kept beside the stage under everything on it. */
function addLegacyBackground<Stage extends { entities?: unknown }>(stage: Stage, background: unknown): Stage {
  if (!isPlainObject(background)) return stage;
  const { type } = background;
  if (type !== 'cover' && type !== 'image' && type !== 'video') return stage;

  const existing = Array.isArray(stage.entities) ? stage.entities.filter(isPlainObject) : [];
  const ids = new Set(existing.map((entity) => entity.id));
  const layers = existing.map(({ zIndex }) => (typeof zIndex === 'number' ? zIndex : 10));
  let id = 'legacy-loading-media';
  while (ids.has(id)) id += '-migrated';

  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const fit = background.fit === 'contain' || background.fit === 'fill' ? background.fit : 'cover';
  const assetId = text(background.assetId);
  const isVariable = background.sourceType === 'variable';
  const media = StageEntitySchema.parse({
    id,
    type: type === 'video' ? 'video' : 'image',
    name: '加载背景',
    anchorMode: 'device',
    ignoreEvents: true,
    transform: { x: 0, y: 0, w: 1, h: 1 },
    zIndex: Math.min(-10, ...layers.map((layer) => layer - 1)),
    visual: {
      backgroundType: 'image',
      backgroundColor: 'transparent',
      borderRadius: 0,
      imageFit: fit,
      ...(type === 'cover'
        ? { backgroundSourceType: 'variable', backgroundVariableName: 'global:__boot_cover_url' }
        : { backgroundSourceType: 'asset', backgroundVariableName: '', backgroundAssetId: assetId }),
    },
    ...(type === 'video' && {
      video: {
        sourceType: isVariable ? 'variable' : 'asset',
        assetId,
        variableName: isVariable ? text(background.variableName) || 'global:__boot_video_url' : '',
        posterAssetId: text(background.posterAssetId),
        fit,
      },
    }),
  });
  return { ...stage, entities: [media, ...(Array.isArray(stage.entities) ? stage.entities : [])] };
}
