/**
 * Computes what a stage shows at a moment. Entities that look the same as before stay the same object, so they are not
 * drawn again.
 */
import {
  formatStageDataBinding,
  placeStageEntity,
  presentOnSurface,
  resolveStageEntityMedia,
  resolveStageMediaVariable,
  resolveStageSurface,
  stageEntityRatio,
  type StageInsets,
  type StagePlacement,
  type StageRuntimeEngine,
  type StageSystemTexts,
} from '#core';
import {
  findAssetAddress,
  type InteractionLayout,
  type PloqResources,
  type StageEntity,
  type StageEntityState,
  type UniversalStageData,
} from '#schema';

export interface EntityView extends StagePlacement {
  id: string;
  /** The entity, with the looks that the theme and held states give it. */
  entity: StageEntity;
  held: StageEntityState | undefined;
  text: string;
  mediaUrl: string;
  posterUrl: string;
  /** How full a progress bar is, or how far a gauge points. */
  ratio: number;
  isExiting: boolean;
  /** A choice that is not open now, where the theme shows such choices. */
  isDisabled: boolean;
}

export interface PictureInput {
  stage: UniversalStageData;
  width: number;
  height: number;
  insets: StageInsets;
  themeLayout: InteractionLayout | null | undefined;
  backgroundRatio: number | undefined;
  resources: PloqResources | undefined;
  systemTexts: StageSystemTexts | undefined;
}

/** The parts on which the places of all entities depend. */
const PLACING_PARTS = ['stage', 'width', 'height', 'insets', 'themeLayout', 'backgroundRatio'] as const;

type Placed = StagePlacement & Pick<EntityView, 'entity' | 'held'>;
type Media = ReturnType<typeof resolveStageEntityMedia>;
type StageVariables = ReturnType<StageRuntimeEngine['getAllVariables']>;
type Engine = Pick<
  StageRuntimeEngine,
  'isEntityVisible' | 'isEntityDisabled' | 'isEntityExiting' | 'getEntityStateOverride' | 'getAllVariables'
>;

export class StagePicture {
  #input: PictureInput | undefined;
  /** The ids of the buttons that the theme arranges, in one text. */
  #arranged = '';
  #placed = new Map<string, Placed>();
  #views = new Map<string, EntityView>();
  readonly #media = new Map<StageEntity | string, Media>();
  #searched: PloqResources | undefined;

  draw(engine: Engine, input: PictureInput): EntityView[] {
    const visible = input.stage.entities.filter((entity) => engine.isEntityVisible(entity));
    this.#place(engine, visible, input);
    const variables = engine.getAllVariables();
    const views = new Map<string, EntityView>();
    for (const stored of visible) {
      const { id, type } = stored;
      const placed = this.#placed.get(id);
      if (!placed || type === 'canvas') continue;
      const { entity } = placed;
      const { source, poster } = this.#mediaOf(entity, input.resources, variables);
      const view: EntityView = {
        id,
        ...placed,
        text: formatStageDataBinding(entity.dataBinding, variables, entity.visual.text, input.systemTexts),
        mediaUrl: source,
        posterUrl: poster,
        ratio: stageEntityRatio(entity, variables),
        isExiting: engine.isEntityExiting(id),
        isDisabled: engine.isEntityDisabled(stored),
      };
      views.set(id, sameOr(this.#views.get(id), view));
    }
    this.#views = views;
    return [...views.values()];
  }

  /** The media of an entity, cached: the search goes through the whole pool of assets. */
  #mediaOf(entity: StageEntity, resources: PloqResources | undefined, variables: StageVariables): Media {
    if (resources !== this.#searched) {
      this.#searched = resources;
      this.#media.clear();
    }
    const { type, video, visual } = entity;
    const name = type === 'video' ? video?.variableName : visual.backgroundVariableName;
    const isVariable = (type === 'video' ? video?.sourceType : visual.backgroundSourceType) === 'variable';
    const key = isVariable ? `${type} ${name} ${resolveStageMediaVariable(name, variables)}` : entity;
    let media = this.#media.get(key);
    if (!media) {
      media = resolveStageEntityMedia(entity, resources, variables);
      // Variables may name an asset as well as an address.
      if (isVariable && media.source) media = { ...media, source: findAssetAddress(resources, media.source) };
      this.#media.set(key, media);
    }
    return media;
  }

  viewOf(entityId: string): EntityView | undefined {
    return this.#views.get(entityId);
  }

  /** Places everything anew only when the surface, the stage, the theme or the row of buttons has changed. */
  #place(engine: Engine, visible: StageEntity[], input: PictureInput): void {
    const arranged = visible.filter(({ layoutMode }) => layoutMode === 'layout').map(({ id }) => id);
    const isSame =
      arranged.join('\n') === this.#arranged && PLACING_PARTS.every((part) => this.#input?.[part] === input[part]);
    const before = isSame ? this.#placed : new Map<string, Placed>();
    if (isSame && visible.every(({ id }) => before.get(id)?.held === engine.getEntityStateOverride(id))) return;
    this.#input = input;
    this.#media.clear();
    this.#arranged = arranged.join('\n');

    const { stage, width, height, themeLayout } = input;
    const surface = resolveStageSurface(stage, width, height, input.backgroundRatio);
    const entities = presentOnSurface(stage.entities, surface, themeLayout, arranged, input.insets);
    this.#placed = new Map(
      entities.map((presented) => {
        const held = engine.getEntityStateOverride(presented.id);
        const known = before.get(presented.id);
        if (known && known.held === held) return [presented.id, known];
        const entity = held ? withHeldLooks(presented, held) : presented;
        return [entity.id, { entity, held, ...placeStageEntity(entity, surface, entities) }];
      }),
    );
  }
}

function withHeldLooks(entity: StageEntity, { fontColor, backgroundColor, fontSize }: StageEntityState): StageEntity {
  const visual = { ...entity.visual };
  if (fontColor !== undefined) visual.fontColor = fontColor;
  if (fontSize !== undefined) visual.fontSize = fontSize;
  if (backgroundColor !== undefined) {
    visual.backgroundColor = backgroundColor;
    if (visual.backgroundType === 'none') visual.backgroundType = 'color';
  }
  return { ...entity, visual };
}

function sameOr<T extends object>(before: T | undefined, now: T): T {
  const keys = Object.keys(now) as (keyof T)[];
  return before && keys.every((key) => Object.is(before[key], now[key])) ? before : now;
}
