/*
 * Checks the small rules behind the agent panel, mostly by calling plain functions with fixed
 * input and comparing the exact text or number that comes back. The cases follow a message from
 * attachment names and the draft, through the credit check, to the step summaries, confirmation
 * texts and excerpts of the chat. Only the draft case works on shared state: it opens several
 * works in openDocument and closes the last one at the end.
 */
import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import { openDocument } from '#studio/state/document/openWork.ts';
import { choice, story } from '#studio/state/edits/testStory.ts';
import { clipboardFileName, sanitizeAttachFileName } from '../attachments/importAttachments.ts';
import { stripMentionFromInput, visibleUserText } from '../attachments/visibleText.ts';
import { describeConfirmImpact } from '../steps/confirmImpact.ts';
import { getToolActionMeta, summarizeConfirmArgs } from '../steps/labels.ts';
import { applyAgentEvent } from '../steps/reducer.ts';
import { namesOfWork } from '../steps/workNames.ts';
import { composerDraft } from './composer/draft.ts';
import { estimateRequiredCredits, getAgentSendBlockReason } from './composer/sendState.ts';
import { buildChatSnippet, turnStarts } from './messages/chatText.ts';

test('attached files get names that can be mentioned', () => {
  const given = [
    'my shot (1).png',
    'icon@2x.png',
    '<>?',
    '海报.jpg.png',
    'a.mp4，终.PNG.webp',
    'v1.2.d.ts',
    '.等等...png',
    'con.txt',
  ];
  // An inner .jpg, .mp4 or .PNG loses its dot, while the inner dots of v1.2.d.ts stay. A name with
  // nothing usable becomes "attachment", and con gets an underscore because Windows reserves that
  // name.
  expect(given.map(sanitizeAttachFileName)).toEqual([
    'my_shot_(1).png',
    'icon_2x.png',
    'attachment',
    '海报_jpg.png',
    'a_mp4，终_PNG.webp',
    'v1.2.d.ts',
    '等等.png',
    'con_.txt',
  ]);
  // A pasted image can come without a name, so the name is built from digits and an extension that
  // fits the type.
  expect(clipboardFileName({ name: '', type: 'image/png' })).toMatch(/^pasted-\d+\.png$/);
});

test('a mention is taken out wherever it ends, and no longer one with it', () => {
  // The full-width comma ends the mention. The second path begins with the same characters but
  // goes on with an x, so it must survive.
  expect(stripMentionFromInput('@code/a.ts，再看 @code/a.tsx', '@code/a.ts')).toBe('，再看 @code/a.tsx');
  // The file name holds a space and brackets and still goes as a whole, while the scene mention
  // stays visible.
  expect(visibleUserText('看 @assets/图 (1).png 和 @scene/雨夜')).toBe('看 和 @scene/雨夜');
});

test('a draft stays with the work whose files it names', () => {
  // The default root lets two different bundle ids open at the same place.
  const open = (bundleId: string, root = '/works/rain') =>
    openDocument.open(createMinimalPloqSnapshot({ bundleId }), root);
  open('rain');
  composerDraft.set('看 @assets/cover.jpg');
  open('snow', '/works/snow');
  expect(composerDraft.get()).toBe('');
  // Made where the deleted one was.
  open('fog');
  expect(composerDraft.get()).toBe('');
  // Going back to the first work brings its draft back, so opening the others has hidden it and
  // not erased it.
  open('rain');
  expect(composerDraft.get()).toBe('看 @assets/cover.jpg');
  openDocument.close();
});

test('credits are estimated in whole points, and just enough of them suffice', () => {
  // Even zero tokens have a cost, so the estimate has a floor when no pricing is passed.
  expect([0, 1000, 10_000].map((tokens) => estimateRequiredCredits(tokens))).toEqual([0.128, 0.168, 1.04]);
  // A price of zero is a real price and must not fall back to the default one.
  expect(estimateRequiredCredits(1000, { inputCreditsPerMillion: 0, outputCreditsPerMillion: 0 })).toBe(0);
  // localReady is false throughout, which must not block sending while a hosted model is in use.
  const reason = (credits: number) =>
    getAgentSendBlockReason({ usingLocal: false, localReady: false, user: { credits }, estimate: 1 });
  // With an estimate of 1, a balance of exactly 1 is enough and 0.99 is not.
  expect([1, 0.99].map(reason)).toEqual([null, 'credits']);
});

test('a change of the work is not announced as an edit of sources', () => {
  expect(describeConfirmImpact('extensions_writeFile')).toContain('源码');
  for (const name of ['extensions_setRuntimeEnabled', 'extensions_setViewConfig']) {
    expect(describeConfirmImpact(name)).toContain('此操作会改作品');
  }
  expect(describeConfirmImpact('preview_openExtension')).toContain('不会改作品');
});

// Each row holds a tool name, its result and the expected summary. Two outputs count as two
// branches whatever they contain, an empty result gets a general text, and of two deleted ids one
// is missing, which leaves 1.
test.each([
  [
    'graph_createInteraction',
    { interaction: { label: '灯灭了', stage: { outputs: [1, 2] } } },
    '已创建交互【灯灭了】(2 个分支)',
  ],
  [
    'docs_readDocument',
    { path: 'a.docx', isDocx: true, totalWordCount: 9 },
    '已读取 a.docx (Word .docx 提取纯文本) · 共 9 字',
  ],
  ['variables_validateExpression', { valid: false, error: '缺少括号' }, '缺少括号'],
  ['graph_updateNode', {}, '修改完成'],
  ['graph_deleteNodes', { deletedNodeIds: ['a', 'gone'], missingNodeIds: ['gone'] }, '已删除 1 个节点并清理连线'],
  ['exec_runCommand', { argv: ['git', 'status'], ok: true, sandboxed: false }, 'git status 完成（无 OS 沙盒）'],
  ['exec_runCommand', { timedOut: true }, '命令超时'],
])('a step of %s tells what it did', (name, result, summary) => {
  expect(getToolActionMeta(name, result).summary).toBe(summary);
});

test('the author is asked about things by their names', () => {
  const stage = { outputs: [{ id: 'lit', name: '点燃' }] };
  const work = story({ interactions: [choice('q', [], { label: '灯前', stage })] });
  Object.assign(work.chapters[0]!, { label: '序章', title: '玄武门' });
  const asked = (name: string, args: Record<string, unknown>) =>
    summarizeConfirmArgs(name, args, namesOfWork(work, args));
  // Both ids are replaced by what the work calls them: the node by its label, the output by its
  // name.
  expect(asked('stage_removeOutput', { nodeId: 'q', outputId: 'lit' })).toBe('灯前 · 点燃');
  // An id that the work doesn't hold is shown as it is, so the author still sees that it was asked
  // for.
  expect(asked('graph_deleteNodes', { chapterIndex: 0, nodeIds: ['q', 'gone'] })).toBe('序章 · 玄武门 · 灯前, gone');
  expect(asked('graph_deleteChapter', { chapterIndex: 0 })).toBe('序章 · 玄武门');
  // chapterIndex counts from zero but the author reads from one, so index 1 becomes chapter 2.
  expect(asked('graph_updateChapter', { chapterIndex: 1, title: '灯' })).toBe('第 2 章 · title=灯');
});

test('the answer to what the author adds meanwhile is a new paragraph', () => {
  const answer = { role: 'assistant', text: '海浪很大。' } as const;
  const added = applyAgentEvent(answer, { type: 'steering_injected', id: 'q', content: '改成列表' });
  // The blank line matters for Markdown: joined to the sentence before it, "1." would not start a
  // list.
  expect(applyAgentEvent(added, { type: 'text', content: '1. 海浪' }).text).toBe('海浪很大。\n\n1. 海浪');
});

test('turns and excerpts', () => {
  // A turn starts at a user message, and also at index 0 when the conversation opens with an
  // answer. Message 2 belongs to the turn that starts at 1.
  expect(turnStarts(['assistant', 'user', 'assistant', 'user'].map((role) => ({ role })))).toEqual([0, 1, 3]);
  // The query is trimmed and matched without regard to case, hence the count of 2. Three
  // characters before the match and four after it are kept; the two line breaks among them shrink
  // to one space after the cut.
  expect(buildChatSnippet('one\n\nfoo and FOO', ' Foo ', 3, 4)).toEqual({
    before: '…e ',
    match: 'foo',
    after: ' and…',
    count: 2,
  });
});
