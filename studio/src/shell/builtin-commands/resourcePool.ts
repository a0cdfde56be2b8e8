import type { CommandRegistry } from '#studio/registries/commands.ts';
import {
  getResourcePoolCommandHandlers,
  type ResourcePoolCommandContext,
  type ResourcePoolCommandHandlers,
} from '#studio/registries/handlers.ts';
import type { EvalContext } from '#studio/registries/when.ts';

const toMenuCtx = ({ node, depth }: EvalContext): ResourcePoolCommandContext => ({
  node: (node as ResourcePoolCommandContext['node'] | undefined) ?? null,
  depth: (depth as number | undefined) ?? 0,
});

type RunOnAsset = (assets: Partial<ResourcePoolCommandHandlers>, context: ResourcePoolCommandContext) => unknown;

const ASSET_COMMANDS: Record<string, RunOnAsset> = {
  'builtin.resourcePool.addToChat': (assets, context) => assets.onAddToChat?.(context),
  'builtin.resourcePool.transcodeMedia': (assets, context) => assets.onTranscodeMedia?.(context),
  'builtin.resourcePool.removeBlackBackground': (assets, context) => assets.onRemoveImageBackground?.(context, 'black'),
  'builtin.resourcePool.removeWhiteBackground': (assets, context) => assets.onRemoveImageBackground?.(context, 'white'),
  'builtin.resourcePool.newFolder': (assets, context) => assets.onNewFolder?.(context),
  'builtin.resourcePool.copy': (assets, context) => assets.onCopy?.(context),
  'builtin.resourcePool.paste': (assets, context) => assets.onPaste?.(context),
  'builtin.resourcePool.rename': (assets, context) => assets.onRename?.(context),
  'builtin.resourcePool.revealInFileManager': (assets, context) => assets.onRevealInFileManager?.(context),
  'builtin.resourcePool.copyPath': (assets, context) => assets.onCopyPath?.(context),
  'builtin.resourcePool.copyAbsolutePath': (assets, context) => assets.onCopyAbsolutePath?.(context),
  'builtin.resourcePool.delete': (assets, context) => assets.onDelete?.(context),
};

export function registerBuiltinResourcePoolCommands(registry: CommandRegistry): void {
  for (const [id, runOnAsset] of Object.entries(ASSET_COMMANDS)) {
    registry.register({
      id,
      run: (context) => runOnAsset(getResourcePoolCommandHandlers(), toMenuCtx(context)),
    });
  }
}
