/*
 * Applies one function to the stages of interactions and to the victory and failure endings of
 * scenes and themes. Chapters and themes go through the same ending helper, since both kinds of
 * owner hold an `endingStage`.
 */
import type { PloqInteraction, PloqScene, PloqSnapshot } from '#schema';
import { mapChanged, withFields } from '../edits/records.ts';
import type { StageUpdater } from './stageData.ts';

/** Changes the stages of all interactions and endings. */
export function changeStages(snapshot: PloqSnapshot, change: StageUpdater): PloqSnapshot {
  const changeQuestion = (node: PloqInteraction) =>
    node.stage ? withFields(node, { stage: change(node.stage) }) : node;
  const changeEndings = <Owner extends Pick<PloqScene, 'endingStage'>>(owner: Owner): Owner => {
    const { endingStage } = owner;
    if (!endingStage) return owner;
    const { victory, failure } = endingStage;
    // A variant that isn't set gets no key, so `change` is called only with stages that exist:
    // with `victory` alone, the result is `{ victory }`.
    const stages = { ...(victory && { victory: change(victory) }), ...(failure && { failure: change(failure) }) };
    return withFields<Owner>(owner, { endingStage: withFields(endingStage, stages) } as Partial<Owner>);
  };
  const chapters = mapChanged(snapshot.chapters, (chapter) =>
    withFields(chapter, {
      scenes: mapChanged(chapter.scenes, changeEndings),
      interactions: mapChanged(chapter.interactions, changeQuestion),
    }),
  );
  const { main } = snapshot;
  const themes = main.themes && mapChanged(main.themes, changeEndings);
  return { ...snapshot, chapters, main: withFields(main, { themes }) };
}
