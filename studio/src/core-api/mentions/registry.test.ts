/*
 * Checks that the text of a mention leads back to the thing it was made for, and that the mentions
 * of a message become context for the model. Most tests share a studio whose names are alike on
 * purpose. They take a mention from a search or from the functions behind the menus, search for it
 * again and compare ids, so a change to the keys, the scanning or the ranking can break them.
 */
import { expect, test, vi } from 'vitest';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { resolveEditorEndingStage } from '#studio/state/stages/endings.ts';
import { openTestStudio } from '../testStudio.ts';
import { nodeMention } from './keys.ts';
import { MentionRegistry } from './registry.ts';
import { extractAtMentions } from './scan.ts';
import { stickerMention } from './stickerProvider.ts';

async function studioWithNamesakes() {
  // 场景1 is a part of 场景10, which comes first, so only the preference for exact matches finds it.
  // Others differ just in the mark between two characters, hold a dot and a space, or have no
  // letters at all.
  const labels = ['场景10', '场景1', '新视频场景 1.2', '新视频场景 1.3', '雨·夜', '雨 夜', '🎬'];
  // The second name is a part of the first, so a search for `e1` also meets `e0`.
  const stage = { entities: ['开门!', '开'].map((name, index) => ({ id: `e${index}`, name })) };
  // As in copied chapters: the same buttons on two stages of the same name.
  const copies = ['c1', 'c2'].map((id) => ({ interactions: [choice(id, [], { label: '新交互分流 1.1', stage })] }));
  const snapshot = story(
    { scenes: labels.map((label, index) => scene(`s${index}`, [10], { label })) },
    { interactions: [choice('q', [], { label: '村口 · 选择', stage })] },
    ...copies,
    { scenes: [scene('only', [10], { isEntry: true })] },
  );
  snapshot.chapters.forEach((chapter, index) => (chapter.label = `第 ${index + 1} 集`));
  // Two pictures share a file name in different folders, and several paths contain a space, at
  // which a mention might end too early.
  const studio = openTestStudio(snapshot, {
    'old/图 a.png': 'x',
    '图 a.png': 'x',
    'docs/长 稿.md': `# 序\n${'字'.repeat(20_000)}\n## 尾声`,
    'extensions-dev/z/z.ts': 'code',
  });
  await studio.call('variables.createVariable', { key: 'var_1', displayName: '好感度', type: 'number' });
  await studio.call('variables.createItem', { name: '生锈的 钥匙' });
  return studio;
}

test('whatever is picked from the list is what its text finds again', async () => {
  const { context } = await studioWithNamesakes();
  for (const { id } of MentionRegistry.getAllProviders()) {
    // With only the provider's word the query is empty, so the provider lists what it has.
    const candidates = await MentionRegistry.search(`@${id}`, context);
    expect(candidates[0]?.kind).toBe(id);
    for (const candidate of candidates) {
      // Puts the text into a sentence, so the scan must also find where the mention ends.
      const [mention = ''] = extractAtMentions(`请看 ${candidate.insertText} 这里`);
      expect((await MentionRegistry.search(mention, context))[0]?.id).toBe(candidate.id);
    }
  }
});

test('what a menu puts into the chat leads to the very node and sticker', async () => {
  const { context, work } = await studioWithNamesakes();
  const found = async (mention = '') => (await MentionRegistry.search(mention, context))[0]?.id;
  // `c1` and `c2` have the same label, so their mentions must fall back to the ids.
  for (const id of ['s2', 's4', 's6', 'c1', 'c2']) expect(await found(nodeMention(work(), id))).toBe(`scene:${id}`);
  for (const targetId of ['q', 'c1', 'c2']) {
    const mention = stickerMention(work(), { targetType: 'interaction', targetId }, 'e1');
    expect(await found(mention)).toBe(`sticker:${targetId}:interaction:e1`);
  }
  // Ending pages that show the default one, so the work doesn't store them.
  for (const target of [
    { targetType: 'ending', targetId: 'only', endingVariant: 'failure' },
    { targetType: 'ending', targetId: 's2', endingVariant: 'failure' },
    { targetType: 'ending-default', targetId: 'failure', endingVariant: 'failure' },
  ] as const) {
    const title = resolveEditorEndingStage(work(), target, (key) => key).entities[0]!.id;
    expect(await found(stickerMention(work(), target, title))).toMatch(
      new RegExp(`^sticker:(only|s2|default-ending):.*:${title}$`),
    );
  }
});

test('a bare "@docs" means the outline, and no other document', async () => {
  const found = async (files: Record<string, string>) => {
    // `docs/interactive.md` is there in both cases, to show that only the file at the root counts
    // as the outline.
    const { context } = openTestStudio(story({}), { 'docs/interactive.md': '别的', ...files });
    return (await MentionRegistry.resolveMentionsFromText('按 @docs 续写，别用 @assets', context)).combinedMentionText;
  };
  expect(await found({})).toBe('');
  expect(await found({ 'interactive.md': '雨一直下。' })).toContain('雨一直下。');
});

test('a message gets the context of its mentions, without those that lead nowhere', async () => {
  const { context } = await studioWithNamesakes();
  const readTree = vi.spyOn(context.fs, 'readTree');
  const text =
    '@好感度？ @docs/长 稿.md，@assets/图 a.png @docs/none.md @! @assets @docs/ @chapter/第_2_集 @sticker/村口_选择/开 @scene/场景1 @code/z.ts';
  const { resolvedMentions, combinedMentionText } = await MentionRegistry.resolveMentionsFromText(text, context);
  expect(resolvedMentions.map(({ kind }) => kind)).toEqual([
    'vars',
    'docs',
    'assets',
    'chapter',
    'sticker',
    'scene',
    'code',
  ]);
  const [, script, picture] = resolvedMentions;
  // The count covers markup and line breaks: 4 + 20000 + 6 characters. The heading lies far past
  // the cut, so it can only come from the outline, where level 2 is indented by two spaces.
  expect(script?.content).toMatch(/全文共 20010 字[^]*\n {2}- 尾声/);
  expect(script?.content.length).toBeLessThan(4000);
  // The card's short text comes nowhere near this, so the picture's own tokens must be included.
  expect(picture?.estimatedTokens).toBeGreaterThan(1600);
  expect(combinedMentionText).toMatch(
    /^\n\n【用户通过 @ 显式引入的资产上下文】\n### 📊 全局变量：好感度\n\n- 键名：var_1/,
  );
  // All the mentions share one read of the tree, even where a search across all kinds wraps the
  // context again.
  expect(readTree).toHaveBeenCalledOnce();
});
