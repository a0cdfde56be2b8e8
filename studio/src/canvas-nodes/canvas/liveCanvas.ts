import type { ReactFlowInstance } from '@xyflow/react';
import { useLayoutEffect, useState } from 'react';
import { createSignalStore, type SignalStore } from '#studio/platform/signalStore.ts';
import type { ConnectSource } from '#studio/registries/handlers.ts';
import type { ChapterEditor } from '#studio/state/edits/chapterEditor.ts';
import type { StoryCanvasEdge, StoryCanvasNode } from '../graph/model.ts';
import type { CanvasProps } from './props.ts';

export type FlowInstance = ReactFlowInstance<StoryCanvasNode, StoryCanvasEdge>;

export interface CanvasMenu {
  /** Where in the window the menu opens. */
  x: number;
  y: number;
  targetNodeId?: string | null;
  /** Given when the menu is about several nodes. */
  selectedNodeIds?: readonly string[];
  /** Given when a connection was dropped where there is no other node. */
  connectSource?: ConnectSource;
}

/**
 * The current state of the canvas, including what the work doesn't store: where dragged nodes are and how
 * large cards are. It stays the same object until the canvas is removed, so that handlers can keep it and
 * need not change with every render.
 */
export interface LiveCanvas {
  nodes: SignalStore<StoryCanvasNode[]>;
  edges: SignalStore<StoryCanvasEdge[]>;
  menu: SignalStore<CanvasMenu | null>;
  flow: SignalStore<FlowInstance | null>;
  /** The canvas's latest props. */
  props: () => CanvasProps;
  /** The editor of the work that is open now: read it anew for each edit. */
  readonly editor: ChapterEditor;
}

export function createLiveCanvas(props: () => CanvasProps): LiveCanvas {
  return {
    nodes: createSignalStore<StoryCanvasNode[]>([]),
    edges: createSignalStore<StoryCanvasEdge[]>([]),
    menu: createSignalStore<CanvasMenu | null>(null),
    flow: createSignalStore<FlowInstance | null>(null),
    props,
    get editor() {
      return props().editor;
    },
  };
}

export function useLiveCanvas(props: CanvasProps): LiveCanvas {
  const [latest] = useState(() => createSignalStore(props));
  useLayoutEffect(() => latest.set(props));
  const [canvas] = useState(() => createLiveCanvas(latest.get));
  return canvas;
}
