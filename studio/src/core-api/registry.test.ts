import { afterEach, expect, onTestFinished, test } from 'vitest';
import { z } from 'zod';
import { openDocument } from '#studio/state/document/openWork.ts';
import { peek, withPatch } from '#studio/state/edits/records.ts';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { defineStudioApi, StudioApiError } from '#studio/state/operations/studioApi.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { setSaveStatus } from '#studio/state/saving/saveStatus.ts';
import { StudioApiRegistryImpl } from './registry.ts';
import { apiToMcpTool, describedElsewhere, schemaToJsonSchema } from './toolDescriptors.ts';

afterEach(() => openDocument.close());

const contextOfOpenWork = () => createStudioExecutionContext(openDocument.work, { caller: { source: 'agent' } });

const echo = defineStudioApi({
  id: 'graph.echo',
  category: 'graph',
  access: 'query',
  title: '回声',
  description: '原样返回',
  parameters: z.object({
    count: z.number().int().min(1).max(10).default(2),
    places: z.array(z.object({ x: z.number() })).optional(),
  }),
  execute: async (parameters) => {
    if (parameters.count === 3) throw new StudioApiError('NODE_NOT_FOUND', '没有');
    return parameters;
  },
});

test('an operation runs with validated parameters, and fails with a code', async () => {
  const registry = new StudioApiRegistryImpl();
  registry.register(echo);
  expect(() => registry.register(echo)).toThrow('API 标识重复注册：graph.echo');
  const run = (id: string, parameters: unknown) => registry.execute(id, parameters, contextOfOpenWork());

  expect(await run('graph.echo', undefined)).toEqual({ count: 2 });
  const stray = { count: 1, places: [{ x: 1 }, { x: 2, left: 2 }], stray: true };
  const taken = { count: 1, places: [{ x: 1 }, { x: 2 }] };
  expect(await run('graph.echo', stray)).toEqual(taken);
  const answer = await registry.answer('graph.echo', stray, contextOfOpenWork(), 8000);
  expect(answer).toEqual({ ignoredParameters: ['places.1.left', 'stray'], ...taken });
  setSaveStatus('error', '磁盘空间不足');
  onTestFinished(() => setSaveStatus('idle'));
  const warned = await registry.answer('graph.echo', taken, contextOfOpenWork(), 8000);
  expect(warned).toEqual({ notSaved: expect.stringContaining('磁盘空间不足'), ...taken });
  await expect(run('graph.none', {})).rejects.toMatchObject({ errorCode: 'API_NOT_FOUND' });
  await expect(run('graph.echo', { count: 3 })).rejects.toMatchObject({ errorCode: 'NODE_NOT_FOUND' });
  await expect(run('graph.echo', { count: '1' })).rejects.toMatchObject({
    errorCode: 'EXECUTION_FAILED',
    message: expect.stringMatching(/^API \[graph\.echo] 执行失败: [^]*count/),
  });
});

test('a model sees names, bounds and what is required', () => {
  expect(apiToMcpTool(echo)).toEqual({
    name: 'vantoro_graph_echo',
    description: '[GRAPH] 回声：原样返回',
    inputSchema: {
      type: 'object',
      properties: {
        count: { type: 'integer', minimum: 1, maximum: 10 },
        places: {
          type: 'array',
          items: { type: 'object', properties: { x: { type: 'number' } }, required: ['x'] },
        },
      },
    },
  });
  const fields = z.strictObject({
    ids: z.array(z.enum(['a', 'b'])).min(1),
    limit: z.number().int().nullable().optional().describe('上限'),
  });
  expect(schemaToJsonSchema(z.preprocess((raw) => raw, fields))).toEqual({
    type: 'object',
    properties: {
      ids: { type: 'array', items: { type: 'string', enum: ['a', 'b'] }, minItems: 1 },
      limit: { description: '上限', anyOf: [{ type: 'integer' }, { type: 'null' }] },
    },
    additionalProperties: false,
    required: ['ids'],
  });
});

test('a record that another tool describes is accepted whole, and told of in a few words', () => {
  const shape = z.object({ id: z.string(), look: z.object({ size: z.number() }) });
  const holder = z.object({ part: describedElsewhere(shape, '见 graph_echo', ['id']).optional() });
  const id = { type: 'string' };
  expect(schemaToJsonSchema(holder)).toEqual({
    type: 'object',
    properties: {
      part: {
        description: '见 graph_echo',
        type: 'object',
        properties: { id },
        additionalProperties: true,
        required: ['id'],
      },
    },
  });
  expect(schemaToJsonSchema(holder, true)).toMatchObject({ properties: { part: { required: ['id', 'look'] } } });
  expect(holder.safeParse({ part: { id: 'a', look: {} } }).success).toBe(false);
});

test('a commit keeps untouched records, is void when it throws, and never reaches the next work', () => {
  openDocument.open(story({ scenes: [scene('a'), scene('b')] }), null);
  const context = contextOfOpenWork();
  const before = context.getSnapshot();
  const meta = { description: '删除' };
  const failing = () =>
    context.commitSnapshotPatch((draft) => {
      draft.chapters.pop();
      throw new Error('拒绝');
    }, meta);
  expect(failing).toThrow('拒绝');
  expect(context.getSnapshot()).toBe(before);

  context.commitSnapshotPatch((draft) => void draft.chapters[0]?.scenes.shift(), meta);
  expect(context.getSnapshot().chapters[0]?.scenes[0]).toBe(before.chapters[0]?.scenes[1]);
  expect(editHistory.getState().undoLabel).toBe('删除');
  const after = context.getSnapshot();
  context.edit((work) => ({ ...work, main: { ...work.main, meta: { ...work.main.meta } } }), meta);
  expect(context.getSnapshot()).toBe(after);

  openDocument.open(before, null);
  expect(() => context.edit((work) => ({ ...work, markdown: '雨' }), meta)).toThrow('没有打开的作品');
  expect(() => context.commitSnapshotPatch((draft) => void draft.chapters.pop(), meta)).toThrow('没有打开的作品');
});

test('a patch may take away, replace, move and change any part of its copy', () => {
  const work = story({ scenes: [scene('a'), scene('b')] });
  const before = { ...work, chapters: [...work.chapters, { ...work.chapters[0]!, unitId: 'second' }] };
  const original = structuredClone(before);
  const after = withPatch(before, (draft) => {
    delete draft.resources;
    draft.main.meta.title = '雨';
    draft.chapters.reverse();
    draft.chapters[0]!.scenes[1]!.label = '桥';
    draft.chapters[1]!.scenes = [];
    expect(peek(draft.chapters[0]!, 'scenes')[1]!.label).toBe('桥');
    expect(peek(draft.chapters[1]!, 'interactions')).toBe(before.chapters[0]!.interactions);
  });
  expect(before).toEqual(original);
  expect(after).not.toHaveProperty('resources');
  expect(after.main.meta.title).toBe('雨');
  expect(after.chapters.map(({ unitId, scenes }) => [unitId, scenes.map(({ label }) => label)])).toEqual([
    ['second', [original.chapters[0]!.scenes[0]!.label, '桥']],
    [original.chapters[0]!.unitId, []],
  ]);
  expect(after.chapters[0]!.interactions).toBe(before.chapters[1]!.interactions);
});
