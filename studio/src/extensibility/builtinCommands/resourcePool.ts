/*
 * Registers the menu commands of the resource pool. A table maps each command name to a function
 * that calls one handler. When a command runs, it fetches the current handlers, turns the
 * evaluation context into a menu context, and passes both to that function.
 */
import {
  getResourcePoolCommandHandlers,
  type ResourcePoolCommandContext,
  type ResourcePoolCommandHandlers,
} from '../handlers.ts';
import type { CommandRegistry, EvalContext } from '../registries/index.ts';

/**
 * A missing node becomes null and a missing depth 0. The casts only satisfy the type checker; no
 * value is checked.
 */
export const toMenuCtx = ({ node, depth }: EvalContext): ResourcePoolCommandContext => ({
  node: (node as ResourcePoolCommandContext['node'] | undefined) ?? null,
  depth: (depth as number | undefined) ?? 0,
});

type RunOnAsset = (assets: Partial<ResourcePoolCommandHandlers>, context: ResourcePoolCommandContext) => unknown;

const ASSET_COMMANDS: Record<string, RunOnAsset> = {
  addToChat: (assets, context) => assets.onAddToChat?.(context),
  transcodeMedia: (assets, context) => assets.onTranscodeMedia?.(context),
  // Both background commands share one handler and differ only in the colour they pass.
  removeBlackBackground: (assets, context) => assets.onRemoveImageBackground?.(context, 'black'),
  removeWhiteBackground: (assets, context) => assets.onRemoveImageBackground?.(context, 'white'),
  newFolder: (assets, context) => assets.onNewFolder?.(context),
  copy: (assets, context) => assets.onCopy?.(context),
  paste: (assets, context) => assets.onPaste?.(context),
  rename: (assets, context) => assets.onRename?.(context),
  revealInFileManager: (assets, context) => assets.onRevealInFileManager?.(context),
  copyPath: (assets, context) => assets.onCopyPath?.(context),
  copyAbsolutePath: (assets, context) => assets.onCopyAbsolutePath?.(context),
  delete: (assets, context) => assets.onDelete?.(context),
};

export function registerBuiltinResourcePoolCommands(registry: CommandRegistry): void {
  for (const [name, runOnAsset] of Object.entries(ASSET_COMMANDS)) {
    registry.register({
      id: `builtin.resourcePool.${name}`,
      // Handlers are fetched on each run, so registration doesn't need them. A command without its
      // handler does nothing.
      run: (context) => runOnAsset(getResourcePoolCommandHandlers(), toMenuCtx(context)),
    });
  }
}
