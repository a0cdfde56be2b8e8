import { useState } from 'react';
import type { PloqChapter, PloqSnapshot } from '#schema';
import { useDeferredSnapshot } from '#studio/state/document/useDeferredSnapshot.ts';
import { analyzeConnectivity } from './analyze.ts';
import { getChapterGraph, getWaysOut } from './chapterGraph.ts';

export interface CanvasConnectivity {
  /** The work that the colours belong to; it may lag behind the one on screen. */
  connectivitySource: PloqSnapshot | null;
  connectivityColors: Map<string, string> | undefined;
}

/** `assetResolverVersion` tells that assets may resolve differently now. */
export function useCanvasConnectivity(
  connectivitySnapshot: PloqSnapshot | null,
  assetResolverVersion: number,
): CanvasConnectivity {
  const connectivitySource = useDeferredSnapshot(connectivitySnapshot);
  const [colorsOf] = useState(createColorMemo);
  return { connectivitySource, connectivityColors: colorsOf(connectivitySource, assetResolverVersion) };
}

/** Analyses a work only when something that matters to its paths has changed. */
export function createColorMemo() {
  let last: { snapshot: PloqSnapshot; version: number; face: string; colors: Map<string, string> } | undefined;
  return (snapshot: PloqSnapshot | null, version: number): Map<string, string> | undefined => {
    if (!snapshot) return undefined;
    if (last?.snapshot === snapshot && last.version === version) return last.colors;
    const face = connectivityFaceKey(snapshot);
    const colors =
      last?.face === face && last.version === version ? last.colors : analyzeConnectivity(snapshot).edgeColors;
    last = { snapshot, version, face, colors };
    return colors;
  };
}

/** Differs whenever a new analysis could end differently. */
export function connectivityFaceKey(snapshot: PloqSnapshot | null): string {
  if (!snapshot) return '';
  const { variables, resources, chapters } = snapshot;
  const files = [variables, resources ?? {}].map((file) => textOf(file, JSON.stringify));
  return [...files, ...chapters.map((chapter) => textOf(chapter, chapterFace))].join('\n');
}

/** An edit replaces the records that it changes, so the texts of all others hold. */
const texts = new WeakMap<object, string>();

function textOf<T extends object>(record: T, write: (record: T) => string): string {
  const text = texts.get(record) ?? write(record);
  texts.set(record, text);
  return text;
}

function chapterFace(chapter: PloqChapter): string {
  const graph = getChapterGraph(chapter);
  return JSON.stringify({
    scenes: chapter.scenes.map(({ id, isEntry, endingType, totalDuration, videoAssetId, handles }) => ({
      id,
      isEntry,
      endingType,
      totalDuration,
      videoAssetId,
      handles,
    })),
    interactions: chapter.interactions.map((interaction) => ({
      id: interaction.id,
      exits: getWaysOut(graph, interaction).exits.map(({ exit }) => exit),
      timeoutSeconds: interaction.timeoutSeconds,
      localVariables: interaction.stage?.localVariables ?? [],
    })),
    connections: chapter.connections,
  });
}
