import type { StageEntity } from '#schema';

type Layered = Pick<StageEntity, 'type'> & Partial<Pick<StageEntity, 'zIndex'>>;

const isCanvas = ({ type }: Layered) => type === 'canvas';

/** Sorts stickers, the topmost first. Canvases are frames below everything else, whatever their layer. */
export function sortStageEntities<Entity extends Layered>(entities: readonly Entity[]): Entity[] {
  const layer = (entity: Entity) => entity.zIndex ?? (isCanvas(entity) ? 1 : 10);
  return entities.toSorted((a, b) => Number(isCanvas(a)) - Number(isCanvas(b)) || layer(b) - layer(a));
}
