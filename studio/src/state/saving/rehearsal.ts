import { createNewWork } from '../edits/newWork.ts';
import { buildNewInteractionNode } from '../edits/newNodes.ts';
import { packPloqEntries } from '../bundle/pack.ts';
import { ingestStory } from './readProject.ts';

/** Reads a sample work, so that the schema checks are compiled before the author opens the first work. */
export async function rehearseReading(): Promise<void> {
  const work = createNewWork();
  const chapter = work.chapters[0]!;
  const interaction = buildNewInteractionNode({ chapter, nodeUuid: 'rehearsal', nodePos: { x: 0, y: 0 } });
  await ingestStory(packPloqEntries({ ...work, chapters: [{ ...chapter, interactions: [interaction] }] }));
}
