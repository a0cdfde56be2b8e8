/** What a module's name stands for, and the progress with which it is shown. */
import {
  getOfficialExtension,
  type ModuleProgress,
  OFFICIAL_CHAPTERS_ID,
  OFFICIAL_STARCHART_ID,
  parseExtensionModuleToken,
  popupSurface,
} from '#core';
import { hasOfficialCode } from '../extensions/officialCode.ts';
import { type Surface, surfaceOf } from '../extensions/surfaces.ts';
import type { StoryTopology, StoryWay } from '../story/dataSource.ts';

export type Module = (
  | { kind: 'surface'; surface: Surface }
  | { kind: 'controls' | 'escape' | 'entry' | 'play' }
  | { kind: 'error'; message: string }
) & {
  /** For a module that was asked for as an extension's view. */
  view?: { extensionId: string; viewId: string; slot: string };
};

export function findModule(name: string): Module {
  switch (name) {
    case 'starchart':
      return { ...findOfficialView(OFFICIAL_STARCHART_ID, 'starmap'), view: undefined };
    case 'chapterList':
      return { ...findOfficialView(OFFICIAL_CHAPTERS_ID, 'list'), view: undefined };
    case 'entryPage':
      return { kind: 'entry' };
    case 'controlBar':
    case 'overlayStage':
      return { kind: 'controls' };
    case 'escapeDialog':
      return { kind: 'escape' };
    case 'work.play':
      return { kind: 'play' };
  }
  const token = parseExtensionModuleToken(name);
  return token ? findOfficialView(token.extensionId, token.viewId) : cannotShow(name);
}

const cannotShow = (name: string): Module => ({ kind: 'error', message: `播放器无法显示「${name}」` });

/** Also of an extension that the work has switched off. */
function findOfficialView(extensionId: string, viewId: string | null): Module {
  const definition = getOfficialExtension(extensionId);
  const declared = definition?.views.find(({ id }) => !viewId || id === viewId);
  if (definition && declared && hasOfficialCode(definition.sourceDir)) {
    const view = { extensionId, viewId: declared.id, slot: declared.slot };
    const surfaceId = popupSurface(declared);
    if (surfaceId) return { kind: 'surface', surface: surfaceOf(surfaceId, definition.sourceDir, declared), view };
    if (declared.slot === 'hudItem') return { kind: 'controls', view };
  }
  return cannotShow([definition?.name ?? extensionId, viewId].filter(Boolean).join(' · '));
}

/** The way of somebody who has seen everything, unless the studio says otherwise. */
export function previewWay({ nodes, edges, chapters }: StoryTopology, progress: ModuleProgress = {}): StoryWay {
  const { chapterIndex, ...given } = progress;
  const edgeIds = edges.map(({ id }) => id);
  return {
    source: 'authored-only',
    visitedNodeIds: nodes.map(({ id }) => id),
    exploredEdgeIds: edgeIds,
    liveEdgeIds: edgeIds,
    activeNodeIds: [],
    currentNodeId: nodes.find((node) => node.isEntry && node.chapterIndex === chapterIndex)?.id ?? null,
    unlockedChapters: chapters.map(({ index }) => index),
    ...given,
  };
}
