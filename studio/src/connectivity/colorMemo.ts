import type { PloqChapter, PloqInteraction, PloqScene, PloqSnapshot, PloqVariablesFile } from '#schema';
import type { Steps } from '#studio/platform/inPieces.ts';
import { analyzingConnectivity } from './analyze.ts';
import { exitsOf } from './chapterGraph.ts';

export type Colors = Map<string, string>;

/** The canvas of another chapter shows the same analysis. */
const analyses = new WeakMap<PloqSnapshot, { version: number; colors: Colors }>();

export function knownColors(snapshot: PloqSnapshot | null, version: number): Colors | undefined {
  const known = snapshot && analyses.get(snapshot);
  return known?.version === version ? known.colors : undefined;
}

/** Analyses a work only when something that matters to its paths has changed. */
export function createColorMemo() {
  let last: { version: number; face: string[]; colors: Colors } | undefined;
  return function* colorsOf(snapshot: PloqSnapshot | null, version: number): Steps<Colors | undefined> {
    if (!snapshot) return undefined;
    const face = yield* connectivityFace(snapshot);
    const isSame = last?.face.length === face.length && face.every((text, index) => text === last?.face[index]);
    if (!last || !isSame || last.version !== version) {
      const colors = knownColors(snapshot, version) ?? (yield* analyzingConnectivity(snapshot)).edgeColors;
      last = { version, face, colors };
    }
    analyses.set(snapshot, last);
    return last.colors;
  };
}

/** Texts that differ whenever a new analysis could end differently. */
function* connectivityFace({ variables, resources, chapters }: PloqSnapshot): Steps<string[]> {
  const face = [textOf(variables, variablesFace), textOf(resources ?? {}, JSON.stringify)];
  for (const chapter of chapters) {
    const text = texts.get(chapter) ?? (yield* chapterFace(chapter));
    texts.set(chapter, text);
    face.push(text);
  }
  return face;
}

function* chapterFace({ scenes, interactions, connections }: PloqChapter): Steps<string> {
  const nodes: string[] = [];
  for (const scene of scenes) {
    nodes.push(textOf(scene, sceneFace));
    yield;
  }
  nodes.push('');
  for (const interaction of interactions) {
    nodes.push(textOf(interaction, interactionFace));
    yield;
  }
  return [...nodes, textOf(connections, JSON.stringify)].join('\n');
}

/** An edit replaces the records that it changes, so the texts of all others hold. */
const texts = new WeakMap<object, string>();

function textOf<T extends object>(record: T, write: (record: T) => string): string {
  const text = texts.get(record) ?? write(record);
  texts.set(record, text);
  return text;
}

const variablesFace = ({ importantInfo, props }: PloqVariablesFile) =>
  JSON.stringify([
    importantInfo.map(({ name, initialValue, min, max }) => [name, initialValue, min, max]),
    props.map(({ id, defaultValue }) => [id, defaultValue]),
  ]);

const sceneFace = ({ id, isEntry, endingType, totalDuration, videoAssetId, handles }: PloqScene) =>
  JSON.stringify([id, isEntry, endingType, totalDuration, videoAssetId, handles]);

function interactionFace(interaction: PloqInteraction): string {
  const { id, timeoutSeconds, stage } = interaction;
  return JSON.stringify([id, exitsOf(interaction), timeoutSeconds, stage?.localVariables ?? []]);
}
