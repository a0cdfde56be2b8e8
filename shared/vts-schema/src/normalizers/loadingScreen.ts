/** Converts stored loading screens of any version to the current format, which has only a stage. */
import { readInteractionLayout, resolveInteractionLayout } from '../ploq/interaction-layout.ts';
import { createDefaultLoadingScreen, type PloqLoadingScreen, PloqLoadingScreenSchema } from '../ploq/loading-screen.ts';
import { type StageEntity, StageEntitySchema, type UniversalStageData } from '../ploq/stage.ts';
import { buttonVisualFromThemes, type PloqTheme, resolveActiveTheme } from '../ploq/theme.ts';
import { isPlainObject } from './schemaSalvage.ts';
import { normalizeUniversalStageData } from './stageNormalizer.ts';

/** `themes` and `orientation` may be unchecked data, from a manifest that isn't parsed yet. */
export function normalizeLoadingScreen(raw: unknown, themes: unknown, orientation?: unknown): PloqLoadingScreen {
  if (!isPlainObject(raw)) {
    return createDefaultLoadingScreen(undefined, orientation === 'landscape' ? 'landscape' : 'portrait');
  }
  const stage = normalizeUniversalStageData(raw.stage) ?? {};
  const reading = PloqLoadingScreenSchema.safeParse({ stage, inheritTheme: raw.inheritTheme === true });
  // A damaged stage is passed on. Parsing the manifest then removes the damaged parts and reports them.
  if (!reading.success) return { stage: addLegacyBackground(stage, raw.background) as UniversalStageData };
  const screen = applyLoadingScreenTheme(healDefaultLoadingScreenSizing(reading.data), readActiveTheme(themes));
  return { stage: addLegacyBackground(screen.stage, raw.background) };
}

/** Lists only the active theme. Only its layout is checked, since the other fields aren't used here. */
function readActiveTheme(themes: unknown): PloqTheme[] {
  const theme = resolveActiveTheme(themes as PloqTheme[]);
  const layout = readInteractionLayout(theme?.layout);
  return theme && layout ? [{ ...theme, layout }] : [];
}

/** Older screens could follow the theme. Copies the theme's look into such a screen, which then keeps it. */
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

/** Whether two values are deeply equal. Undefined members and the order of members are ignored. */
function sameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || a === null || typeof b !== 'object' || b === null) return false;
  if (Array.isArray(a) !== Array.isArray(b)) return false;
  const left = Object.entries(a).filter(([, value]) => value !== undefined);
  const right = new Map(Object.entries(b).filter(([, value]) => value !== undefined));
  return left.length === right.size && left.every(([key, value]) => right.has(key) && sameValue(value, right.get(key)));
}

/** The number of controls on the default screen, which are its first entities. */
const CONTROLS = 5;

/** Gives the controls of an unedited older default screen fixed sizes. Before, they scaled with the device. */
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

/** Older versions stored one background beside the stage. Turns it into an entity below all others. */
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
