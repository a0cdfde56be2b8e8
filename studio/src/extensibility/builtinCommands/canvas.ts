/*
 * Registers the canvas menu's commands, each under an id such as "builtin.canvas.addBranch". A
 * command gets the place where the menu was opened, the canvas's current handlers and an optional
 * argument. Most pass the work on to a handler; adding to the chat and playing from a node send
 * signals instead. A command that lacks its node or its handler does nothing.
 */
import type { PloqSnapshot } from '#schema';
import { type CanvasCommandHandlers, type ConnectSource, getCanvasCommandHandlers } from '../handlers.ts';
import type { CommandRegistry, EvalContext } from '../registries/index.ts';
import {
  appendAgentMention,
  moduleInspectorTracker,
  requestSandboxStartScene,
  triggerSimulatorReload,
} from '../signals/index.ts';

/** What the canvas tells of the place where its menu was opened. */
interface CanvasMenuContext {
  /** The node under the pointer; absent on the empty canvas. */
  targetNodeId?: string;
  /** Only when that node is one of several selected ones. */
  selectedNodeIds?: string[];
  connectSource?: ConnectSource;
  position?: { x: number; y: number };
  snapshot?: PloqSnapshot;
  chapterIndex?: number;
}

/**
 * Several selected nodes win over the one under the pointer. A selection of one is passed over:
 * with only selectedNodeIds ["a"] and no target, the result is empty.
 */
const targetsOf = ({ selectedNodeIds = [], targetNodeId }: CanvasMenuContext): string[] => {
  if (selectedNodeIds.length > 1) return selectedNodeIds;
  return targetNodeId ? [targetNodeId] : [];
};

function mentionOf(nodeId: string, { snapshot, chapterIndex = 0 }: CanvasMenuContext): string {
  const chapter = snapshot?.chapters[chapterIndex] ?? snapshot?.chapters[0];
  const nodes = [...(chapter?.scenes ?? []), ...(chapter?.interactions ?? [])];
  return `@scene/${nodes.find(({ id }) => id === nodeId)?.label ?? nodeId}`;
}

/**
 * The handlers are partial, hence the optional calls in the commands.
 */
type RunOnCanvas = (context: CanvasMenuContext, canvas: Partial<CanvasCommandHandlers>, argument: unknown) => void;

const CANVAS_COMMANDS: Record<string, RunOnCanvas> = {
  addToChat: (context) =>
    appendAgentMention(
      targetsOf(context)
        .map((id) => mentionOf(id, context))
        .join(' '),
    ),
  addSceneNode: ({ connectSource, position }, canvas) => canvas.onAddNode?.('scene', connectSource, position),
  addInteractionNode: ({ connectSource, position }, canvas) =>
    canvas.onAddNode?.('interaction', connectSource, position),
  addBranch: ({ targetNodeId }, canvas) => targetNodeId && canvas.onAddBranch?.(targetNodeId),
  // Takes its node from the argument, not from the menu's place. The cast checks nothing, so the
  // caller must pass an id here, and an array of ids to deleteNodes.
  deleteNode: (_, canvas, nodeId) => canvas.onDeleteNode?.(nodeId as string),
  deleteNodes: (_, canvas, nodeIds) => canvas.onDeleteNodes?.(nodeIds as string[]),
  // Unlike targetsOf, this also accepts a single selected node when none is under the pointer.
  deleteSelection: ({ selectedNodeIds = [], targetNodeId }, canvas) => {
    if (selectedNodeIds.length > 1) return canvas.onDeleteNodes?.(selectedNodeIds);
    const nodeId = targetNodeId ?? selectedNodeIds[0];
    if (nodeId) canvas.onDeleteNode?.(nodeId);
  },
  playFromNode: ({ targetNodeId }) => {
    if (!targetNodeId) return;
    moduleInspectorTracker.markPlayedFromNode();
    // Requested before the reload, so that the start scene is already set when the simulator
    // starts again.
    requestSandboxStartScene(targetNodeId);
    triggerSimulatorReload();
  },
  batchZoneMusic: (context, canvas) => {
    const targets = targetsOf(context);
    if (targets.length > 0) canvas.onBatchZoneMusic?.(targets);
  },
  batchGroupName: (context, canvas) => {
    const targets = targetsOf(context);
    if (targets.length > 0) canvas.onBatchGroupName?.(targets);
  },
};

export function registerBuiltinCommands(registry: CommandRegistry): void {
  for (const [name, runOnCanvas] of Object.entries(CANVAS_COMMANDS)) {
    registry.register({
      id: `builtin.canvas.${name}`,
      // The handlers are fetched at each run rather than at registration, so a command works with
      // those in place when it is chosen.
      run: (context: EvalContext, argument: unknown) =>
        runOnCanvas(context as CanvasMenuContext, getCanvasCommandHandlers(), argument),
    });
  }
}
