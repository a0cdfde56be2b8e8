/*
 * Turns connection drags on the React Flow canvas into edits of the chapter. A drag runs from
 * onConnectStart to onConnectEnd, with onConnect in between if React Flow itself found a handle to
 * land on. Otherwise the end handler looks for a node at the pointer, and failing that opens the
 * canvas menu with the drag's source. The handlers share closure variables that each start resets,
 * and one AbortController per drag takes down its listeners and hover mark.
 */
import type { OnConnect, OnConnectEnd, OnConnectStart } from '@xyflow/react';
import { useEffect, useState } from 'react';
import type { PloqConnection } from '#schema';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import type { ConnectSource } from '#studio/registries/handlers.ts';
import { removeVisibleCanvasConnection, replaceVisibleCanvasConnection } from '#studio/state/edits/connections.ts';
import type { DeleteConnection } from '../graph/model.ts';
import { cancelByKey } from './gestureCancel.ts';
import { noteCanvasGestureEnd, noteCanvasGestureStart } from './gestureFlag.ts';
import type { LiveCanvas } from './liveCanvas.ts';
import { pickConnectionDropTarget } from './snapping.tsx';

const CONNECT_HOVER_TARGET_CLASS = 'is-connect-hover-target';

interface ScreenPoint {
  clientX: number;
  clientY: number;
}

/** Lets the author draw, replace and delete the connections of the story. */
export function useCanvasConnections(canvas: LiveCanvas) {
  // The initializer runs once per mounted component, so the handlers keep their identity and the
  // drag state survives renders.
  const [{ connectingHandleType, stopDrag, ...handlers }] = useState(() => createConnections(canvas));
  // An unmount in mid-drag would otherwise leave the window listeners and the gesture note behind.
  useEffect(() => stopDrag, [stopDrag]);
  return { connectingHandleType: useSignalStore(connectingHandleType), ...handlers };
}

function createConnections(canvas: LiveCanvas) {
  const { flow, menu } = canvas;
  /** The kind of handle from which the author is dragging a connection. */
  const connectingHandleType = createSignalStore<'source' | 'target' | null>(null);
  let connectSource: ConnectSource | null = null;
  let isConnected = false;
  let isCancelled = false;
  let drag: AbortController | undefined;

  // Sets the flag first, so that onConnectEnd, which React Flow calls after onConnect, doesn't
  // look for a target again or open the menu.
  function commitConnection(connection: PloqConnection): void {
    isConnected = true;
    canvas.editor.updateChapterConnections((chapter) => ({
      connections: replaceVisibleCanvasConnection(chapter, connection),
    }));
  }

  const handleDeleteEdge: DeleteConnection = (source, target, sourceHandle) =>
    canvas.editor.updateChapterConnections((chapter, globalConnections) =>
      removeVisibleCanvasConnection(chapter, globalConnections, source, target, sourceHandle),
    );

  function dropTargetAt({ clientX, clientY }: ScreenPoint, startNodeId: string): string | undefined {
    const instance = flow.get();
    // A point over a panel outside the flow, or outside the window, has no target even if a node's
    // coordinates would match it.
    if (!instance || !document.elementFromPoint(clientX, clientY)?.closest('.react-flow')) return undefined;
    const point = instance.screenToFlowPosition({ x: clientX, y: clientY });
    return pickConnectionDropTarget(instance.getNodes(), point, startNodeId)?.id;
  }

  // Several events may end the same drag. The guard makes every call after the first do nothing,
  // so each noted gesture start gets exactly one end. connectSource stays, since onConnectEnd may
  // still need it.
  function stopDrag(): void {
    if (!drag) return;
    drag.abort();
    drag = undefined;
    noteCanvasGestureEnd();
  }

  const onConnectStart: OnConnectStart = (_, { nodeId, handleId, handleType }) => {
    // Ends an earlier drag whose end never arrived, before its controller is overwritten.
    stopDrag();
    drag = new AbortController();
    const { signal } = drag;
    noteCanvasGestureStart();
    for (const end of ['pointerup', 'pointercancel', 'blur']) {
      window.addEventListener(end, stopDrag, { capture: true, signal });
    }
    isConnected = false;
    isCancelled = false;
    cancelByKey(() => (isCancelled = true), signal);
    // Only a drag from a source handle can be finished on a bare node or through the menu. One
    // that began at a target handle leaves this null and connects only through onConnect.
    connectSource = handleType !== 'target' && nodeId ? { nodeId, handleId: handleId ?? '' } : null;
    connectingHandleType.set(handleType === 'target' ? 'target' : 'source');
    if (connectSource) trackHoverTarget((point) => dropTargetAt(point, nodeId!), signal);
  };

  const onConnect: OnConnect = ({ source, target, sourceHandle }) => {
    // React Flow knows nothing of the cancelling key and may still report a connection on release.
    if (!isCancelled) commitConnection({ source, target, sourceHandle: sourceHandle ?? '' });
  };

  const onConnectEnd: OnConnectEnd = (event) => {
    stopDrag();
    connectingHandleType.set(null);
    const source = connectSource;
    connectSource = null;
    // A touch end lists the lifted finger in changedTouches, while a mouse event carries the point
    // itself.
    const point = 'clientX' in event ? event : event.changedTouches[0];
    if (!source || isConnected || isCancelled || !point) return;
    const target = dropTargetAt(point, source.nodeId);
    if (target) {
      commitConnection({ source: source.nodeId, sourceHandle: source.handleId, target });
    } else {
      menu.set({ x: point.clientX, y: point.clientY, connectSource: source });
    }
  };

  return { connectingHandleType, handleDeleteEdge, onConnect, onConnectStart, onConnectEnd, stopDrag };
}

/** Marks the node under the pointer by a class on its element, so that React renders no card again. */
function trackHoverTarget(targetAt: (point: ScreenPoint) => string | undefined, signal: AbortSignal): void {
  let latest: ScreenPoint | undefined;
  let frame = 0;
  let marked: Element | null = null;
  const mark = (element: Element | null) => {
    if (element === marked) return;
    marked?.classList.remove(CONNECT_HOVER_TARGET_CLASS);
    element?.classList.add(CONNECT_HOVER_TARGET_CLASS);
    marked = element;
  };
  const update = () => {
    frame = 0;
    const nodeId = latest && targetAt(latest);
    mark(nodeId ? findNodeElement(nodeId) : null);
  };
  // Several moves may come before one frame. They only replace the latest point, because a frame
  // other than 0 is already waiting, so the search for a target runs at most once per frame.
  const follow = (event: PointerEvent) => {
    latest = event;
    frame ||= requestAnimationFrame(update);
  };
  window.addEventListener('pointermove', follow, { passive: true, signal });
  // The signal removes the pointermove listener but not a frame already requested, which could
  // mark a node after the drag had ended.
  signal.addEventListener('abort', () => {
    cancelAnimationFrame(frame);
    mark(null);
  });
}

export function findNodeElement(nodeId: string): Element | null {
  // Escaping keeps quotes or backslashes in an id from breaking the selector.
  return document.querySelector(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`);
}
