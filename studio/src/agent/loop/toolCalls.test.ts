import { expect, test } from 'vitest';
import { openTestStudio } from '#studio/core-api/testStudio.ts';
import { story } from '#studio/state/edits/testStory.ts';
import { generateAgentTools } from './studioTools.ts';
import { buildExecutionGroups } from './toolCalls.ts';

test('reading overlaps, but what needs the screen has it to itself', async () => {
  const tools = await generateAgentTools(() => openTestStudio(story({})).context, {});
  const names = [
    ['graph_getChapter', 'fs_listTree'],
    ['view_openStageEditor'],
    ['stage_captureScreenshot'],
    ['simulator_captureScreenshot'],
    ['graph_getChapter'],
  ];
  const calls = names.flat().map((name, id) => ({
    id: `${id}`,
    type: 'function' as const,
    function: { name, arguments: '{}' },
  }));
  const groups = buildExecutionGroups(calls, (name) => tools.find((tool) => tool.name === name));
  expect(groups.map((group) => group.map((call) => call.function.name))).toEqual(names);
});
