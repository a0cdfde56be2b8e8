import type { MouseEvent } from 'react';
import { startTransition, useState } from 'react';
import { awaitDoubleClick } from '#studio/components/doubleClick.ts';
import { translate } from '#studio/i18n/language.tsx';
import { mapChanged, withFields } from '#studio/state/edits/records.ts';
import { openStageEditor } from '#studio/state/view/openStageEditor.ts';
import { selectNodes } from '#studio/state/view/viewState.ts';
import type { StoryCanvasNode } from '../graph/model.ts';
import type { createMenuHandlers } from './contextMenu.tsx';
import { cancelByKey } from './gestureCancel.ts';
import type { createGestureFreeze } from './gestureFreeze.ts';
import type { LiveCanvas } from './liveCanvas.ts';
import { type PositionsById, positionsOf } from './mergeGraph.ts';

interface FlowHandlersInput {
  canvas: LiveCanvas;
  menu: ReturnType<typeof createMenuHandlers>;
  gestures: Pick<ReturnType<typeof createGestureFreeze>['handlers'], 'handleNodeDragStart' | 'handleNodeDragStop'>;
  consumeRightDrag: (event: { target: EventTarget | null }) => boolean;
}

/** The handlers for clicks, drags and menus on the canvas. They never change, so they never cause a new render. */
export function useCanvasFlowHandlers(input: FlowHandlersInput) {
  const [handlers] = useState(() => createFlowHandlers(input));
  return handlers;
}

function createFlowHandlers({ canvas, menu, gestures, consumeRightDrag }: FlowHandlersInput) {
  const { nodes, props } = canvas;
  /** Where the dragged nodes came from. Set once the author cancels the drag, so that they are put back. */
  let wayBack: PositionsById | null = null;
  let drag: AbortController | undefined;

  /** Keeps a menu from opening after a drag with the right button, which has moved the view. */
  const unlessDragged =
    <Rest extends unknown[]>(open: (event: MouseEvent, ...rest: Rest) => void) =>
    (event: MouseEvent | globalThis.MouseEvent, ...rest: Rest) =>
      consumeRightDrag(event) ? event.preventDefault() : open(event as MouseEvent, ...rest);

  return {
    onNodeClick: (event: MouseEvent, node: StoryCanvasNode) => {
      if (event.shiftKey || event.metaKey || event.ctrlKey) return;
      // Two quick clicks on a button of the card don't count as a double click on the card.
      const isOfCard = event.detail === 1 && !(event.target as Element).closest('button, input');
      if (isOfCard) awaitDoubleClick(event.currentTarget, () => handleCanvasNodeDoubleClick(node));
      startTransition(() => {
        selectNodes([node.id]);
        props().onNodeClick();
      });
    },

    onNodeDragStart: (_: unknown, node: StoryCanvasNode, dragged: readonly StoryCanvasNode[]) => {
      gestures.handleNodeDragStart();
      const places = positionsOf([node, ...dragged]);
      wayBack = null;
      drag = new AbortController();
      cancelByKey(() => (wayBack = places), drag.signal);
    },

    onNodeDragStop: (_: unknown, node: StoryCanvasNode, dragged: readonly StoryCanvasNode[]) => {
      gestures.handleNodeDragStop();
      drag?.abort();
      if (wayBack) {
        const places = wayBack;
        nodes.set((list) =>
          mapChanged(list, (each) => withFields(each, { position: places.get(each.id) ?? each.position })),
        );
        return;
      }
      const moved = dragged.length > 0 ? dragged : [node];
      canvas.editor.updateNodePositions(moved.map(({ id, position }) => ({ id, ...position })));
    },

    onPaneClick: () => startTransition(() => selectNodes([])),

    onPaneContextMenu: unlessDragged(menu.onPaneContextMenu),
    onNodeContextMenu: unlessDragged(menu.onNodeContextMenu),
    onSelectionContextMenu: unlessDragged(menu.onSelectionContextMenu),
  };
}

/** Opens the stage of an interaction or an ending. A chapter's entry doesn't count as an ending here. */
function handleCanvasNodeDoubleClick({ id, data }: Pick<StoryCanvasNode, 'id' | 'data'>): void {
  if (data.kind === 'interaction') {
    openStageEditor({
      targetType: 'interaction',
      targetId: id,
      targetLabel: data.label || translate('canvas.interaction', '交互节点'),
    });
  } else if (!data.isEntry && data.canEndStory) {
    const endingVariant = data.endingType === 'victory' ? 'victory' : 'failure';
    const name =
      endingVariant === 'victory'
        ? translate('canvas.good_ending', '通关好结局')
        : translate('canvas.bad_ending', '失败坏结局');
    openStageEditor({ targetType: 'ending', targetId: id, targetLabel: data.label || name, endingVariant });
  }
}
