import {
  isDefaultName,
  normalizeInteractionExits,
  type StageEntity,
  type StageOutput,
  type UniversalStageData,
} from '#schema';
import { mapChanged, withFields } from '../edits/records.ts';

/** The stickers that show a text of their own. */
const TEXT_STICKER_TYPES: ReadonlySet<StageEntity['type']> = new Set(['button', 'counter', 'qte']);

/** Renames the stickers of a renamed exit if they still have its old name. A text that the author has written stays. */
export function syncOptionNameToBoundStickers(
  stage: UniversalStageData,
  outputId: string,
  nextName: string,
): { entities: StageEntity[]; syncedEntityIds: string[] } {
  const { entities, outputs } = stage;
  const output = outputs.find(({ id }) => id === outputId);
  const exit = normalizeInteractionExits({ stage }).find(({ id }) => id === outputId);
  if (!output || output.name === nextName) return { entities, syncedEntityIds: [] };
  const showsName = ({ type, dataBinding, visual }: StageEntity) =>
    TEXT_STICKER_TYPES.has(type) &&
    (dataBinding?.sourceType ?? 'none') === 'none' &&
    (visual.text ?? '') === output.name;
  const isBound = ({ id }: StageEntity) => exit?.boundEntityIds.includes(id);
  return {
    entities: mapChanged(entities, (entity) => {
      if (!isBound(entity)) return entity;
      // Viewers see the sticker's name in the star chart.
      const named = entity.name === output.name ? { ...entity, name: nextName } : entity;
      return showsName(entity) ? { ...named, visual: { ...entity.visual, text: nextName } } : named;
    }),
    syncedEntityIds: entities.filter((entity) => isBound(entity) && showsName(entity)).map(({ id }) => id),
  };
}

/** Names a sticker after its new exit, unless the author has named it. Viewers see this name in the star chart. */
export function namedAfterExit(before: StageEntity, after: StageEntity, outputs: readonly StageOutput[]): StageEntity {
  const exitOf = ({ triggerBinding: { mode, outputId } }: StageEntity) =>
    mode === 'output' ? outputs.find(({ id }) => id === outputId) : undefined;
  const [left, exit] = [exitOf(before), exitOf(after)];
  const isUnnamed = isDefaultName(after.name) || after.name === left?.name;
  return exit?.name && exit !== left && isUnnamed ? withFields(after, { name: exit.name }) : after;
}
