/** Adds to the author's message the content of mentions and, except in chat mode, the current chapter and folder. */
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { type CompactFragments, WORKSPACE_HEADING } from '../context/compaction.ts';

/**
 * Each line is left out when its data is missing, so the result is an empty string without a
 * chapter and a project folder. Chapter numbers are shown from 1: index 0 becomes 第 1 章.
 */
function describeWorkspace({ getSnapshot, getActiveChapterIndex, projectRoot }: StudioExecutionContext): string {
  const index = getActiveChapterIndex();
  const chapter = getSnapshot().chapters[index];
  const lines = [];
  if (chapter) {
    const { label, title, scenes, interactions, connections } = chapter;
    const counts = `${scenes.length} 个场景节点, ${interactions.length} 个交互选择支, ${connections.length} 条连线`;
    lines.push(`- 当前激活章节：第 ${index + 1} 章 (${label || '未命名'} - ${title || '无标题'}) · 包含 ${counts}`);
  }
  if (projectRoot) lines.push(`- 当前工程根目录：${projectRoot}`);
  return lines.join('\n');
}

export async function buildPrompt(
  text: string,
  context: StudioExecutionContext,
  isChat: boolean,
): Promise<{ content: string; fragments: CompactFragments }> {
  // An empty worldState in chat mode also makes envTail empty, so no heading stands there without
  // content.
  const worldState = isChat ? '' : describeWorkspace(context);
  const { MentionRegistry } = await import('#studio/core-api/mentions/registry.ts');
  const { combinedMentionText: mentionContext } = await MentionRegistry.resolveMentionsFromText(text, context);
  // Order in the message: the author's text, the workspace, the mentions. The two additions are
  // also returned apart as fragments, exactly as they stand in the content.
  const envTail = worldState && `\n\n---\n${WORKSPACE_HEADING}\n${worldState}`;
  return { content: text + envTail + mentionContext, fragments: { worldState, mentionContext } };
}
