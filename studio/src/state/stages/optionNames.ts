import { normalizeInteractionExits, type StageEntity, type UniversalStageData } from '#schema';

/** The stickers that show a text of their own. */
const TEXT_STICKER_TYPES: ReadonlySet<StageEntity['type']> = new Set(['button', 'counter', 'qte']);

/** Stickers that still carry the exit's name take the next one; a text that the author wrote for a sticker stays. */
export function syncOptionNameToBoundStickers(
  stage: UniversalStageData,
  outputId: string,
  nextName: string,
): { entities: StageEntity[]; syncedEntityIds: string[] } {
  const { entities, outputs } = stage;
  const output = outputs.find(({ id }) => id === outputId);
  const exit = normalizeInteractionExits({ stage }).find(({ id }) => id === outputId);
  const follows = ({ id, type, dataBinding, visual }: StageEntity) =>
    TEXT_STICKER_TYPES.has(type) &&
    (dataBinding?.sourceType ?? 'none') === 'none' &&
    (visual.text ?? '') === output?.name &&
    exit?.boundEntityIds.includes(id);
  const syncedEntityIds = output?.name === nextName ? [] : entities.filter(follows).map(({ id }) => id);
  if (syncedEntityIds.length === 0) return { entities, syncedEntityIds };
  const synced = new Set(syncedEntityIds);
  return {
    entities: entities.map((entity) => {
      if (!synced.has(entity.id)) return entity;
      // Viewers read the sticker's name in the star chart.
      const name = entity.name === output?.name ? nextName : entity.name;
      return { ...entity, name, visual: { ...entity.visual, text: nextName } };
    }),
    syncedEntityIds,
  };
}
