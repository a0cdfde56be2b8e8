/*
 * Registers the commands for chapters and for the node index. Two of them turn a label into a
 * mention for the assistant, and the deletion goes to the outline's current handler. If the label
 * or the index is missing, they do nothing.
 */
import { normalizeStickerMentionToken } from '#studio/core-api/mentions/stickers.ts';
import type { CommandRegistry } from '#studio/registries/commands.ts';
import { getOutlineCommandHandlers } from '#studio/registries/handlers.ts';
import { appendAgentMention } from '#studio/registries/signals/agentMention.ts';

export function registerBuiltinOutlineCommands(registry: CommandRegistry): void {
  registry.register({
    id: 'builtin.chapter.addToChat',
    run: ({ chapter }) => {
      const label = (chapter as { label?: string } | undefined)?.label;
      if (label) appendAgentMention(`@chapter/${normalizeStickerMentionToken(label)}`);
    },
  });
  registry.register({
    id: 'builtin.chapter.delete',
    run: ({ index }) => {
      // The type is tested and not the truth of the value, because the first chapter has index 0.
      if (typeof index === 'number') getOutlineCommandHandlers().onDeleteChapter?.(index);
    },
  });
  registry.register({
    id: 'builtin.nodeIndex.addToChat',
    run: ({ label }) => {
      if (label) appendAgentMention(`@scene/${normalizeStickerMentionToken(label as string)}`);
    },
  });
}
