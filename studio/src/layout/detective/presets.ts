/** Puts a ready-made piece of story into a chapter, to the right of all that is there. */
import { OFFICIAL_DETECTIVE_ID, optionHandleId, PRESENTED_PROP_VARIABLE } from '#core';
import {
  createStageBranch,
  type PloqCanvasPosition,
  type PloqChapter,
  PloqInteractionSchema,
  type PloqProp,
  PloqPropSchema,
  PloqSceneSchema,
  type PloqSnapshot,
  type StageEntity,
  type StageOutput,
} from '#schema';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import type { EditContext } from '#studio/player-extensibility/mounts/commit.ts';
import * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import { createEndExit } from '#studio/state/edits/endExits.ts';
import { makeIdFactory, makeNumbering } from '#studio/state/edits/ids.ts';
import { shareUnchanged, withPatch } from '#studio/state/edits/records.ts';
import {
  interrogationAbout,
  investigation,
  multiCharacter,
  type PresetChoice,
  type PresetClue,
  type StoryPreset,
  votingDebrief,
} from './presetTables.ts';

/**
 * The result of an insertion that has not been committed yet: the caller puts nextSnapshot into
 * the work and can then focus firstNewNodeId.
 */
export interface PresetInsertion {
  nextSnapshot: PloqSnapshot;
  firstNewNodeId: string;
  /**
   * The number of clues added to the work's props, 0 for a preset without clues.
   */
  createdPropsCount: number;
}

/** Inserts a preset into a chapter. Null if there is no such chapter. */
export type InsertPreset = (snapshot: PloqSnapshot, chapterIndex: number) => PresetInsertion | null;

/**
 * The translator is passed in at the call, not at import, so the texts follow the language chosen
 * by then.
 */
export const insertMultiCharacterPreset: InsertPreset = (work, index) => insert(multiCharacter(translate), work, index);
export const insertInvestigationPreset: InsertPreset = (work, index) => insert(investigation(translate), work, index);
export const insertVotingDebriefPreset: InsertPreset = (work, index) => insert(votingDebrief(translate), work, index);

const interrogationPrompt = (t: TranslateFn) =>
  t('mystery.suspect_claims_have_been', '嫌疑人声称案发时在别处，请出示能证明其撒谎的现场铁证！');

/**
 * Works in two steps: insert builds the nodes and the record, then withEvidenceTray sets the
 * condition and mounts the layer. The record needs the ids of the new exits, so it is given as a
 * function that insert calls once the branches exist.
 */
export function insertInterrogationPreset(work: PloqSnapshot, index: number, evidence?: PloqProp) {
  const insertion = insert(interrogationAbout(evidence), work, index, ([correct, fallback]) => ({
    [OFFICIAL_DETECTIVE_ID]: {
      enabled: true,
      prompt: interrogationPrompt(translate),
      correctPropId: evidence?.id ?? '',
      correctOptionId: correct?.id,
      fallbackOptionId: fallback?.id,
      penaltyVariable: 'trust',
      penaltyDelta: -1,
    },
  }));
  // A missing chapter gives null, which is passed on before the tray is touched.
  return insertion && { ...insertion, nextSnapshot: withEvidenceTray(insertion.nextSnapshot, index, evidence) };
}

/**
 * Adds the evidence tray to the chapter's newest interaction. Until the author names the right piece of evidence, any
 * piece leads to the first exit.
 */
function withEvidenceTray(work: PloqSnapshot, chapterIndex: number, evidence: PloqProp | undefined): PloqSnapshot {
  const changed = withPatch(work, (draft) => {
    // insert appends to the list and this preset holds exactly one choice, so the last interaction
    // is the confrontation.
    const { id, stage } = draft.chapters[chapterIndex]!.interactions.at(-1)!;
    stage!.outputs[0]!.requiredConditions = [
      { variableName: PRESENTED_PROP_VARIABLE, operator: evidence ? '==' : '!=', value: evidence?.id ?? '' },
    ];
    // Lets the extension service read and change the draft itself, so that mounting, configuration
    // and condition all end up in one snapshot.
    const context: EditContext = { getSnapshot: () => draft, commitSnapshotPatch: (update) => update(draft) };
    RuntimeExtensionService.mountInteractionLayer(OFFICIAL_DETECTIVE_ID, id, context);
    RuntimeExtensionService.patchInteractionLayerConfig(
      OFFICIAL_DETECTIVE_ID,
      id,
      { prompt: interrogationPrompt(translate) },
      context,
    );
  });
  return shareUnchanged(work, changed);
}

/**
 * A clue starts as false, and the option that finds it sets it to true.
 */
export const newClue = (id: string, clue: PresetClue): PloqProp =>
  PloqPropSchema.parse({ id, ...clue, defaultValue: false });

/**
 * Places the next preset 380 to the right of the rightmost node, for example at 1700 after a node
 * at 1320. Nodes without a position are ignored, and if none has one, x is 200.
 */
function getNextLayoutAnchor({ scenes, interactions }: PloqChapter): PloqCanvasPosition {
  const rightmost = [...scenes, ...interactions].reduce(
    (most, { canvasPosition }) => Math.max(most, canvasPosition?.x ?? -Infinity),
    -Infinity,
  );
  return { x: rightmost === -Infinity ? 200 : rightmost + 380, y: 220 };
}

function insert(
  preset: StoryPreset,
  work: PloqSnapshot,
  chapterIndex: number,
  extOf: (outputs: StageOutput[]) => Record<string, unknown> = () => ({}),
): PresetInsertion | null {
  const chapter = work.chapters[chapterIndex];
  if (!chapter) return null;
  // Ids are gathered from all chapters and from the props, so a new node or clue cannot take one
  // used elsewhere in the work.
  const usedIds = work.chapters.flatMap(({ scenes, interactions }) => [...scenes, ...interactions].map(({ id }) => id));
  const makeId = makeIdFactory(new Set([...usedIds, ...work.variables.props.map(({ id }) => id)]));
  const newId = (prefix: string) => makeId(prefix, 6);
  // All ids are made before the first node is built, because connections point forward: start
  // already needs the id of its successor.
  const ids = new Map(preset.map((node) => [node.key, newId('options' in node ? 'nt' : 'sc')]));
  const anchor = getNextLayoutAnchor(chapter);
  const nextNumber = makeNumbering([...chapter.scenes, ...chapter.interactions]);
  // Copies, so that pushing the new nodes leaves the given work unchanged.
  const [scenes, interactions, connections] = [
    [...chapter.scenes],
    [...chapter.interactions],
    [...chapter.connections],
  ];
  const clues: PloqProp[] = [];

  for (const node of preset) {
    const { key, label, summary, characters = [], at } = node;
    const id = ids.get(key)!;
    const canvasPosition = { x: anchor.x + at[0], y: anchor.y + at[1] };
    const common = {
      id,
      unitId: chapter.unitId,
      number: nextNumber(),
      label,
      slugline: label,
      summary,
      characters,
      canvasPosition,
    };
    const connect = (sourceHandle: string, next: string) =>
      connections.push({ source: id, sourceHandle, target: ids.get(next)! });

    if ('options' in node) {
      const { stage, found } = buildBranches(node, newId);
      clues.push(...found);
      interactions.push(
        PloqInteractionSchema.parse({
          ...common,
          choicePrompt: node.prompt,
          options: [],
          stage,
          ext: extOf(stage.outputs),
        }),
      );
      // buildBranches keeps the order of the options, so output and option with the same index
      // belong together.
      stage.outputs.forEach((output, index) => connect(optionHandleId(output.id), node.options[index]!.next));
    } else {
      // The exit gets its final id here, before connect uses it as the source handle.
      const exit = { ...createEndExit(id, node.seconds), ...(!node.hasDefaultExit && { id: newId('handle-end') }) };
      // Looks at the chapter as it was, not at the growing copy. A chapter that already has a
      // scene gets no second entry from a preset.
      const isEntry = chapter.scenes.length === 0 && node === preset[0];
      const endingType = node.endingType ?? 'failure';
      scenes.push(
        PloqSceneSchema.parse({ ...common, totalDuration: node.seconds, handles: [exit], isEntry, endingType }),
      );
      if (node.next) connect(exit.id, node.next);
    }
  }

  const { variables } = work;
  // Only the one chapter is replaced, and the variables stay the same object if no clue was found.
  return {
    nextSnapshot: {
      ...work,
      chapters: work.chapters.with(chapterIndex, { ...chapter, scenes, interactions, connections }),
      variables: clues.length > 0 ? { ...variables, props: [...variables.props, ...clues] } : variables,
    },
    firstNewNodeId: ids.get(preset[0]!.key)!,
    createdPropsCount: clues.length,
  };
}

/**
 * Turns each option into an exit and its button. A clue is made first, because the effect of the
 * exit names the variable by the prop's id.
 */
function buildBranches({ options }: PresetChoice, newId: (prefix: string) => string) {
  const stage = { outputs: [] as StageOutput[], entities: [] as StageEntity[] };
  const found: PloqProp[] = [];
  for (const { text, clue } of options) {
    const prop = clue && newClue(newId('prop'), clue);
    const { output, button } = createStageBranch({
      outputId: newId('opt'),
      name: text,
      variableEffects: prop ? [{ variableName: prop.id, operator: '=', value: true }] : [],
    });
    stage.outputs.push(output);
    stage.entities.push(button);
    if (prop) found.push(prop);
  }
  return { stage, found };
}
