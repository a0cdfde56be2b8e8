/** Finds a node in the given chapter, and changes it as the inspector does. */
import { z } from 'zod';
import type { PloqChapter, PloqInteraction, PloqScene, PloqSnapshot } from '#schema';
import { updateNodeDataInSnapshot } from '#studio/state/edits/nodes.ts';
import type { CommitMeta, StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { nodeNotFound } from '../graph/chapterAccess.ts';

/**
 * The default applies during parsing, so code that receives a parsed address can rely on a number.
 */
const chapterIndex = z.number().default(0).describe('章节序号（从 0 起）；省略为第 1 章，而不是当前章节');

export const sceneAddress = z.object({ chapterIndex, sceneId: z.string().describe('场景节点 ID') });
export const interactionAddress = z.object({ chapterIndex, interactionId: z.string().describe('交互节点 ID') });

/**
 * An index past the end, a negative one or a fraction finds no chapter and gives
 * CHAPTER_NOT_FOUND.
 */
function requireChapter({ chapters }: PloqSnapshot, index: number): PloqChapter {
  const chapter = chapters[index];
  if (!chapter) throw new StudioApiError('CHAPTER_NOT_FOUND', `未找到章节 ${index}`);
  return chapter;
}

/**
 * The search covers the addressed chapter alone; a scene with this ID in another chapter isn't
 * accepted. nodeNotFound receives the whole work to build the error.
 */
export function requireScene(work: PloqSnapshot, address: z.output<typeof sceneAddress>): PloqScene {
  const scene = requireChapter(work, address.chapterIndex).scenes.find(({ id }) => id === address.sceneId);
  if (!scene) throw nodeNotFound(work, address.sceneId, `未找到场景 ${address.sceneId}`, 'SCENE_NOT_FOUND');
  return scene;
}

/**
 * Returns the node from the given snapshot. Callers copy what they want to change and pass it to
 * commitNodeFields.
 */
export function requireInteraction(work: PloqSnapshot, address: z.output<typeof interactionAddress>): PloqInteraction {
  const node = requireChapter(work, address.chapterIndex).interactions.find(({ id }) => id === address.interactionId);
  if (!node) {
    const complaint = `未找到交互节点 ${address.interactionId}`;
    throw nodeNotFound(work, address.interactionId, complaint, 'INTERACTION_NOT_FOUND');
  }
  return node;
}

/** Changes fields of a node. If exits disappear, their connections are removed too, also those into other chapters. */
export function commitNodeFields<Node extends PloqScene | PloqInteraction>(
  context: StudioExecutionContext,
  node: Node,
  fields: Partial<Node>,
  meta: CommitMeta,
): void {
  // The node serves only for its ID; the change is applied to the work that edit hands in. Nested
  // values such as fx or stage must arrive complete, which is why updateFx and updateSceneFx merge
  // the stored slots before calling this.
  context.edit((work) => updateNodeDataInSnapshot(work, node.id, fields).nextSnapshot, meta);
}
