import { createNewWork } from '../edits/newWork.ts';
import { buildNewInteractionNode } from '../edits/newNodes.ts';
import { packPloqEntries } from '../bundle/pack.ts';
import { ingestStory } from './readProject.ts';

/** The checks of each kind of record are compiled when the first one is read. This does it before the author opens a work. */
export async function rehearseReading(): Promise<void> {
  const work = createNewWork();
  const chapter = work.chapters[0]!;
  const interaction = buildNewInteractionNode({ chapter, nodeUuid: 'rehearsal', nodePos: { x: 0, y: 0 } });
  await ingestStory(packPloqEntries({ ...work, chapters: [{ ...chapter, interactions: [interaction] }] }));
}
