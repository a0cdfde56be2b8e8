import { expect, test } from 'vitest';
import { OFFICIAL_DOCS_CATALOG } from '#studio/core-api/help/catalog.ts';
import { loadStudioApis } from '#studio/core-api/loadStudioApis.ts';
import { openTestStudio } from '#studio/core-api/testStudio.ts';
import { choice, story } from '#studio/state/edits/testStory.ts';
import { STUDIO_BLUEPRINT_SKILL } from './skills.ts';

const cited = (pattern: RegExp) => [...STUDIO_BLUEPRINT_SKILL.systemPrompt.matchAll(pattern)];

test('the skill book names only tools and manuals that exist', async () => {
  const names = (await loadStudioApis()).getAllDefinitions().map(({ id }) => id.replace('.', '_'));
  const tools = cited(/`([a-z]+_[a-z]\w*)`/g).map(([, name]) => name!);
  expect(tools.filter((name) => !names.includes(name))).toEqual([]);
  const manuals = cited(/^- "([\w-]+)"/gm).map(([, id]) => id);
  expect(OFFICIAL_DOCS_CATALOG.filter((doc) => manuals.includes(doc.docId))).toHaveLength(15);
});

test('its worked examples run as they stand; only the exit, which comes first, still lacks its sticker', async () => {
  const { call } = openTestStudio(story({ interactions: [choice('door', ['leave'])] }));
  const examples = cited(/^ +`(\w+)` `(\{.*\})`$/gm);
  expect(examples).not.toHaveLength(0);
  const warnings: string[] = [];
  for (const [, tool, parameters] of examples) {
    const answer = await call<{ warnings?: string[] }>(tool!.replace('_', '.'), JSON.parse(parameters!));
    warnings.push(...(answer.warnings ?? []));
  }
  expect(warnings).toEqual([expect.stringContaining('还没有贴片通向出口「门开了」')]);
});
