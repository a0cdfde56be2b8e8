/** Lays out a story branch: a row up to the choice, a column of its targets, and a column of later scenes. */
import type { PloqCanvasPosition, PloqChapter } from '#schema';
import {
  chapterNodeRects,
  interactionNodeSize,
  NODE_GAP_X,
  type NodeSize,
  placeFreeRect,
  resolveLayoutOrigin,
  sceneNodeSize,
} from '#studio/state/edits/placement.ts';

/** The distance from one scene of a column to the next. */
const NODE_GAP_Y = 220;

/** Indexes into the batch's list of scenes. */
export interface BatchSceneRoles {
  prefix: number[];
  branch: number[];
  merge: number[];
}

export function classifyBatchScenes(sceneCount: number, targets: readonly (number | undefined)[]): BatchSceneRoles {
  const all = Array.from({ length: sceneCount }, (_, index) => index);
  const branch = [...new Set(targets)].flatMap((target) => all.filter((index) => index === target));
  const fork = Math.min(sceneCount, ...branch);
  return { prefix: all.slice(0, fork), branch, merge: all.slice(fork).filter((index) => !branch.includes(index)) };
}

export function layoutBatchCreatePositions(
  chapter: PloqChapter,
  mountNodeId: string | undefined,
  { prefix, branch, merge }: BatchSceneRoles,
  optionCount: number,
): { scenes: PloqCanvasPosition[]; interaction: PloqCanvasPosition } {
  const taken = chapterNodeRects(chapter);
  const place = (x: number, y: number, size: NodeSize = sceneNodeSize()) => {
    const position = placeFreeRect({ x, y }, size, taken);
    taken.push({ id: '', ...position, ...size });
    return position;
  };

  const scenes: PloqCanvasPosition[] = [];
  let cursor = resolveLayoutOrigin(chapter, mountNodeId);
  for (const index of prefix) scenes[index] = cursor = place(cursor.x + NODE_GAP_X, cursor.y);
  const interaction = place(cursor.x + NODE_GAP_X, cursor.y, interactionNodeSize(optionCount, false));
  [branch, merge].forEach((members, column) => {
    members.forEach((index, row) => {
      const y = interaction.y + (row - (members.length - 1) / 2) * NODE_GAP_Y;
      scenes[index] = place(interaction.x + (column + 1) * NODE_GAP_X, y);
    });
  });
  return { scenes, interaction };
}
