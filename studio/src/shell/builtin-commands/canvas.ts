/*
 * Registers the commands of the canvas menu from a table that maps ids to functions. Each function
 * gets the context of the menu, the handlers of the current canvas and an optional argument. Edits
 * go through the handlers, which may be absent, so without a canvas they do nothing. Mentions and
 * playing from a node need no handlers and use signals instead.
 */
import { nodeMention } from '#studio/core-api/mentions/keys.ts';
import type { CommandRegistry } from '#studio/registries/commands.ts';
import {
  type CanvasCommandHandlers,
  type ConnectSource,
  getCanvasCommandHandlers,
} from '#studio/registries/handlers.ts';
import { appendAgentMention } from '#studio/registries/signals/agentMention.ts';
import { requestSandboxStartScene, triggerSimulatorReload } from '#studio/registries/signals/simulator.ts';
import { moduleInspectorTracker } from '#studio/registries/signals/usageFlags.ts';
import type { EvalContext } from '#studio/registries/when.ts';
import { openDocument } from '#studio/state/document/openWork.ts';

/** Where the canvas menu was opened. */
interface CanvasMenuContext {
  /** The node that the menu is about, if there is one. */
  targetNodeId?: string;
  /** All selected nodes, if the menu is about several. */
  selectedNodeIds?: string[];
  connectSource?: ConnectSource;
  position?: { x: number; y: number };
  chapterIndex?: number;
}

/**
 * A selection counts only from two nodes up; below that the target node decides. With a and b
 * selected the result is both; with only b selected and a as the target it is a; with b selected
 * and no target it is empty.
 */
const targetsOf = ({ selectedNodeIds = [], targetNodeId }: CanvasMenuContext): string[] => {
  if (selectedNodeIds.length > 1) return selectedNodeIds;
  return targetNodeId ? [targetNodeId] : [];
};

/**
 * Only deleteNode and deleteNodes read the argument, which carries the ids directly; the other
 * commands take their nodes from the context.
 */
type RunOnCanvas = (context: CanvasMenuContext, canvas: Partial<CanvasCommandHandlers>, argument: unknown) => void;

const CANVAS_COMMANDS: Record<string, RunOnCanvas> = {
  'builtin.canvas.addToChat': (context) => {
    // Pass the whole work, since a mention contains the node's id if another node has the same name.
    const { current } = openDocument;
    if (current)
      appendAgentMention(
        targetsOf(context)
          .map((id) => nodeMention(current, id))
          .join(' '),
      );
  },
  'builtin.canvas.addSceneNode': ({ connectSource, position }, canvas) =>
    canvas.onAddNode?.('scene', connectSource, position),
  'builtin.canvas.addInteractionNode': ({ connectSource, position }, canvas) =>
    canvas.onAddNode?.('interaction', connectSource, position),
  'builtin.canvas.addBranch': ({ targetNodeId }, canvas) => targetNodeId && canvas.onAddBranch?.(targetNodeId),
  'builtin.canvas.deleteNode': (_, canvas, nodeId) => canvas.onDeleteNode?.(nodeId as string),
  'builtin.canvas.deleteNodes': (_, canvas, nodeIds) => canvas.onDeleteNodes?.(nodeIds as string[]),
  'builtin.canvas.deleteSelection': ({ selectedNodeIds = [], targetNodeId }, canvas) => {
    if (selectedNodeIds.length > 1) return canvas.onDeleteNodes?.(selectedNodeIds);
    // Unlike targetsOf, this falls back to a single selected node, so deleting also works without
    // a target. The target still comes first: with a as the target and b selected, a is deleted.
    const nodeId = targetNodeId ?? selectedNodeIds[0];
    if (nodeId) canvas.onDeleteNode?.(nodeId);
  },
  'builtin.canvas.playFromNode': ({ targetNodeId }) => {
    if (!targetNodeId) return;
    moduleInspectorTracker.markPlayedFromNode();
    // The start scene is requested before the reload, so that the restarted simulator can begin
    // there. The event then switches the viewport to the play tab.
    requestSandboxStartScene(targetNodeId);
    triggerSimulatorReload();
    window.dispatchEvent(new CustomEvent('vts:view-switch-viewport', { detail: { tab: 'play' } }));
  },
  'builtin.canvas.batchZoneMusic': (context, canvas) => {
    const targets = targetsOf(context);
    // An empty list is not passed on, so the handler can count on at least one node.
    if (targets.length > 0) canvas.onBatchZoneMusic?.(targets);
  },
  'builtin.canvas.batchGroupName': (context, canvas) => {
    const targets = targetsOf(context);
    if (targets.length > 0) canvas.onBatchGroupName?.(targets);
  },
};

export function registerBuiltinCommands(registry: CommandRegistry): void {
  for (const [id, runOnCanvas] of Object.entries(CANVAS_COMMANDS)) {
    registry.register({
      id,
      // The handlers are fetched at each run and not at registration, so a command reaches the
      // canvas that is there now. The cast checks nothing: callers must use the field names of
      // CanvasMenuContext.
      run: (context: EvalContext, argument: unknown) =>
        runOnCanvas(context as CanvasMenuContext, getCanvasCommandHandlers(), argument),
    });
  }
}
