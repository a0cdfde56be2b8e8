/** Reads a stage out of the work, and writes it back. */
import { EMPTY_UNIVERSAL_STAGE, withWorkOrientation } from '#core';
import {
  formatSchemaIssues,
  inChinese,
  normalizeUniversalStageData,
  type PloqInteraction,
  type PloqSnapshot,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import { mapChanged } from '../edits/records.ts';
import { findTargetChapter, resolveEditorEndingStage, setDefaultEndingStage, type StageAddress } from './endings.ts';
import { getLoadingScreen } from './loadingScreen.ts';

/** Returns a changed copy of the stage, or the same object if nothing changes. */
export type StageUpdater = (stage: UniversalStageData) => UniversalStageData;

type Lookup = (key: string) => string;

export function findTargetInteraction(snapshot: PloqSnapshot, target: StageAddress): PloqInteraction | undefined {
  if (target.targetType !== 'interaction') return undefined;
  // `findTargetChapter` gives a negative index if there is no such chapter. Reading that index
  // yields undefined, which the optional chaining passes on.
  return snapshot.chapters[findTargetChapter(snapshot, target)]?.interactions.find(({ id }) => id === target.targetId);
}

export function extractCurrentStageData(
  target: StageAddress | null,
  snapshot: PloqSnapshot | null,
  lookup: Lookup = (key) => key,
): UniversalStageData {
  // A preset's stage isn't part of the work, so it can't be read from the snapshot.
  if (!target || !snapshot || target.targetType === 'preset') return EMPTY_UNIVERSAL_STAGE;
  if (target.targetType === 'loading') return getLoadingScreen(snapshot).stage;
  if (target.targetType !== 'interaction') return resolveEditorEndingStage(snapshot, target, lookup);
  // An interaction that has no stage yet reads as the empty one, so a first edit has something to
  // start from.
  const stage = findTargetInteraction(snapshot, target)?.stage ?? EMPTY_UNIVERSAL_STAGE;
  return withWorkOrientation(stage, snapshot.main.meta.screenOrientation);
}

/** Applies an edit to a stage of the work. A scene that shows a default ending gets its own copy. */
export function updateStageSessionSnapshot(
  snapshot: PloqSnapshot,
  target: StageAddress,
  updater: StageUpdater,
  lookup?: Lookup,
): PloqSnapshot {
  const { targetType, targetId, endingVariant: variant = 'failure' } = target;
  if (targetType === 'preset') return snapshot;
  const isOfNode = targetType === 'interaction' || targetType === 'ending';
  // The loading screen and the default endings belong to no chapter. Their 0 merely passes the
  // check below and isn't used as an index.
  const index = isOfNode ? findTargetChapter(snapshot, target) : 0;
  if (index < 0) return snapshot;

  // Reads through the same function as the editor, so the updater also receives defaults that
  // aren't stored yet.
  const before = extractCurrentStageData(target, snapshot, lookup);
  const stage = updater(before);
  // Compares by identity: an updater that returns an equal but new object counts as an edit and
  // stores the stage.
  if (stage === before) return snapshot;
  if (targetType === 'ending-default') return setDefaultEndingStage(snapshot, variant, stage);
  if (targetType === 'loading') {
    // If the work had no loading screen of its own, this first edit stores the default with the
    // changed stage.
    return { ...snapshot, main: { ...snapshot.main, loadingScreen: { ...getLoadingScreen(snapshot), stage } } };
  }
  const chapter = snapshot.chapters[index]!;
  // For an ending, only the chosen variant is replaced, and the scene's other variants stay.
  const nodes =
    targetType === 'interaction'
      ? { interactions: mapChanged(chapter.interactions, (node) => (node.id === targetId ? { ...node, stage } : node)) }
      : {
          scenes: mapChanged(chapter.scenes, (node) =>
            node.id === targetId ? { ...node, endingStage: { ...node.endingStage, [variant]: stage } } : node,
          ),
        };
  // Only the edited chapter becomes a new object. `keepStickersInLoops` relies on such identity to
  // find the chapters that an edit has replaced.
  return { ...snapshot, chapters: snapshot.chapters.with(index, { ...chapter, ...nodes }) };
}

/** Reads the stage of a preset file, which may be old or written by hand. */
export function parseStage(raw: unknown): UniversalStageData {
  // Normalizing comes first so that old forms can pass the schema. What still doesn't fit is
  // rejected with a list of the issues, whereas `appendStageDataContents` tries to salvage it.
  const normalized = normalizeUniversalStageData(raw);
  if (!normalized) throw new Error('预制件没有有效的画面编排数据');
  const { data, error } = UniversalStageDataSchema.safeParse(normalized, inChinese);
  if (!data) throw new Error(formatSchemaIssues(error));
  return data;
}
