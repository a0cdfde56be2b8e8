import { type MouseEvent, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { findStoryNode, isScene } from '#studio/state/edits/connections.ts';
import { getVisibleCanvasChapter, type StoryCanvasNode } from '../graph/index.ts';
import { getEffectiveCanvasSelectedIds } from '#studio/state/view/selection.ts';
import { DropdownMenu } from '#studio/components/dropdown/index.ts';
import { notify } from '#studio/components/notice.tsx';
import { commandRegistry, menuRegistry, useRegistry } from '#studio/registries/index.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import type { CanvasMenu, LiveCanvas } from './liveCanvas.ts';

/** Opens the canvas's one menu: about the empty canvas, a node or several. */
export function useCanvasContextMenu({ menu }: Pick<LiveCanvas, 'menu'>) {
  const [handlers] = useState(() => createMenuHandlers(menu));
  return handlers;
}

type PointerPlace = Pick<globalThis.MouseEvent, 'preventDefault' | 'clientX' | 'clientY'>;

export function createMenuHandlers(menu: LiveCanvas['menu']) {
  function open(event: PointerPlace, about: Omit<CanvasMenu, 'x' | 'y'>): void {
    event.preventDefault();
    menu.set({ x: event.clientX, y: event.clientY, ...about });
  }

  return {
    onPaneContextMenu: (event: PointerPlace) => open(event, { targetNodeId: null }),

    /** The cards, the toolbar and whatever else lies on the canvas have double clicks of their own. */
    onPaneDoubleClick: (event: MouseEvent) => {
      if ((event.target as Element).matches('.react-flow__pane')) open(event, { targetNodeId: null });
    },

    /** A node of the selection speaks for all of it. */
    onNodeContextMenu: (event: MouseEvent, { id }: Pick<StoryCanvasNode, 'id'>) => {
      event.stopPropagation();
      const selected = getEffectiveCanvasSelectedIds();
      const isOneOfMany = selected.length > 1 && selected.includes(id);
      open(event, { targetNodeId: id, ...(isOneOfMany && { selectedNodeIds: selected }) });
    },

    onSelectionContextMenu: (event: MouseEvent) => {
      const selected = getEffectiveCanvasSelectedIds();
      open(event, { targetNodeId: selected[0] ?? null, ...(selected.length > 1 && { selectedNodeIds: selected }) });
    },
  };
}

export function CanvasContextMenu({ canvas }: { canvas: LiveCanvas }) {
  const menu = useSignalStore(canvas.menu);
  return menu && <OpenCanvasMenu key={`${menu.x},${menu.y}`} canvas={canvas} menu={menu} />;
}

function OpenCanvasMenu({ canvas, menu }: { canvas: LiveCanvas; menu: CanvasMenu }) {
  const { t } = useLanguage();
  const context = describe(canvas, menu);
  const items = useRegistry(menuRegistry).getItemsFor('canvas-context', t, context);
  const run = (itemId: string) => {
    const commandId = items.find(({ id }) => id === itemId)?.commandId;
    if (commandId) commandRegistry.execute(commandId, context).catch((error: Error) => void notify('error', error));
  };
  return (
    <DropdownMenu
      open
      anchorPoint={menu}
      minWidth={160}
      contentClassName="canvas-context-menu"
      ariaLabel={t('canvas.context_menu.label', '画布操作')}
      items={items}
      onPick={run}
      onOpenChange={(isOpen) => {
        if (!isOpen) canvas.menu.set(null);
      }}
    />
  );
}

/** What the menu's items and their commands are told. */
function describe({ flow, props }: LiveCanvas, { x, y, ...about }: CanvasMenu) {
  const { snapshot, chapterIndex = 0 } = props();
  const chapter = getVisibleCanvasChapter(snapshot);
  const node = chapter && about.targetNodeId ? findStoryNode(chapter, about.targetNodeId) : undefined;
  return {
    ...about,
    targetNodeKind: node && (isScene(node) ? 'scene' : 'interaction'),
    position: flow.get()?.screenToFlowPosition({ x, y }),
    snapshot,
    chapterIndex,
  };
}
