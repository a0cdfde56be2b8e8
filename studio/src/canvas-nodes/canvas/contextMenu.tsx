import { type MouseEvent, useEffect, useState } from 'react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { notify } from '#studio/components/notice.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { commandRegistry, menuRegistry } from '#studio/registries/registries.ts';
import { useRegistry } from '#studio/registries/Registry.ts';
import { findStoryNode, isScene } from '#studio/state/edits/connections.ts';
import { getView } from '#studio/state/view/viewState.ts';
import { getVisibleCanvasChapter, type StoryCanvasNode } from '../graph/model.ts';
import { findNodeElement } from './connections.ts';
import type { CanvasMenu, LiveCanvas } from './liveCanvas.ts';

/** Opens the canvas's menu for the empty canvas, a node or several nodes. */
export function useCanvasContextMenu({ menu }: Pick<LiveCanvas, 'menu'>, isActive: boolean) {
  const [handlers] = useState(() => createMenuHandlers(menu));
  useEffect(() => {
    if (!isActive) return undefined;
    const openByKey = (event: KeyboardEvent) => {
      const place = isMenuKey(event) && findSelectedCard();
      if (place) handlers.onSelectionContextMenu({ ...place, preventDefault: () => event.preventDefault() });
    };
    window.addEventListener('keydown', openByKey);
    return () => window.removeEventListener('keydown', openByKey);
  }, [handlers, isActive]);
  return handlers;
}

/** Whether a key press asks for the canvas's menu. In fields and other panels the key is left to them. */
function isMenuKey({ key, shiftKey, target }: KeyboardEvent): boolean {
  if (key !== 'ContextMenu' && !(key === 'F10' && shiftKey)) return false;
  return target === document.body || (target as Element).matches(':has(.react-flow), .react-flow *, .canvas-toolbar *');
}

function findSelectedCard(): Pick<PointerPlace, 'clientX' | 'clientY'> | undefined {
  const [id] = getView().selectedNodeIds;
  if (id === undefined) return undefined;
  // A card far from the view may have no element. The menu then opens in the middle of the canvas.
  const box = (findNodeElement(id) ?? document.querySelector('.react-flow'))?.getBoundingClientRect();
  return box && { clientX: box.x + box.width / 2, clientY: box.y + box.height / 2 };
}

type PointerPlace = Pick<globalThis.MouseEvent, 'preventDefault' | 'clientX' | 'clientY'>;

export function createMenuHandlers(menu: LiveCanvas['menu']) {
  function open(event: PointerPlace, about: Omit<CanvasMenu, 'x' | 'y'>): void {
    event.preventDefault();
    menu.set({ x: event.clientX, y: event.clientY, ...about });
  }

  return {
    onPaneContextMenu: (event: PointerPlace) => open(event, { targetNodeId: null }),

    /** Opens the menu on the bare canvas only, since cards and the toolbar react to clicks themselves. */
    onPaneDoubleClick: (event: MouseEvent) => {
      if ((event.target as Element).matches('.react-flow__pane')) open(event, { targetNodeId: null });
    },

    /** Opens the menu about the whole selection if the node is one of several selected ones. */
    onNodeContextMenu: (event: MouseEvent, { id }: Pick<StoryCanvasNode, 'id'>) => {
      event.stopPropagation();
      const { selectedNodeIds: selected } = getView();
      const isOneOfMany = selected.length > 1 && selected.includes(id);
      open(event, { targetNodeId: id, ...(isOneOfMany && { selectedNodeIds: selected }) });
    },

    onSelectionContextMenu: (event: PointerPlace) => {
      const { selectedNodeIds: selected } = getView();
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

/** The context that the menu's items and their commands are given. */
function describe({ flow, props }: LiveCanvas, { x, y, ...about }: CanvasMenu) {
  const { snapshot, chapterIndex } = props();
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
