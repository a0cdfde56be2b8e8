/*
 * Drives the inspector of a fresh interaction in a real browser page and compares what it shows
 * with the open document. Each test first opens a new work, then clicks by accessible name, so the
 * labels here must match those of the components exactly. The document is closed after each test,
 * so that the next one starts from its own work.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createMinimalPloqSnapshot, type PloqInteraction, PloqPropSchema, PloqVariableSchema } from '#schema';
import { openDocument } from '#studio/state/document/openWork.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { inspectNewInteraction } from '../node-pane/testInspector.tsx';

beforeAll(() => page.viewport(340, 900));
afterAll(() => page.viewport(414, 896));

afterEach(() => openDocument.close());

/**
 * Returns a function and not the interaction, since edits replace the objects in the document; a
 * node kept from the start would show old values.
 */
async function openNewInteraction(): Promise<() => PloqInteraction> {
  const work = createMinimalPloqSnapshot();
  work.variables.importantInfo = [PloqVariableSchema.parse({ name: 'trust', displayName: '好感', initialValue: 0 })];
  work.variables.props = [PloqPropSchema.parse({ id: 'key', name: '钥匙', defaultValue: false })];
  await inspectNewInteraction(work);
  return () => openDocument.current!.chapters[0]!.interactions[0]!;
}

/** The open editor stands below the button that opened it, which may have the same name. */
const click = (name: string) => page.getByRole('button', { name, exact: true }).last().click();
/**
 * Opens the list by its button, then takes the entry whose name matches in full.
 */
const pick = async (list: string, name: string) => {
  await click(list);
  await page.getByRole('menuitemradio', { name, exact: true }).click();
};

test('a branch is set up, read in a line each, and undone step by step', async () => {
  const node = await openNewInteraction();
  // The first click opens the editor and the next ones add, so three clicks make two conditions.
  await click('添加条件');
  await click('添加条件');
  await page.getByLabelText('条件 1 目标值').fill('3');
  await click('添加条件');
  await pick('条件 2 变量或道具', '钥匙');
  await click('选择后效果');
  await expect.element(page.getByTitle('好感 ≥ 3 且 拥有钥匙')).toBeVisible();

  await click('添加效果');
  // Typed as 2.5 but expected as 3 in the summary below: the value is rounded to a whole number.
  await page.getByLabelText('效果 1 目标值').fill('2.5');
  await click('添加效果');
  await pick('效果 2 变量或道具', '钥匙');
  await pick('效果 2 目标值', '失去');
  await click('效果 2');
  await expect.element(page.getByTitle('好感 + 3；失去钥匙')).toBeVisible();

  await page.getByLabelText('画面出口名称').fill('开舱门');
  // Leaving the field commits the typed name at once, so the document can be read in the next
  // line.
  await userEvent.tab();
  expect(node().stage).toMatchObject({ outputs: [{ name: '开舱门' }], entities: [{ visual: { text: '开舱门' } }] });

  // The first undo takes back the name and the second the change to 失去, so the summary says 获得钥匙
  // again.
  editHistory.undo();
  editHistory.undo();
  await expect.element(page.getByTitle('好感 + 3；获得钥匙')).toBeVisible();
  await expect.element(page.getByText('1. 分支 1')).toBeVisible();
  // These two undo the choice of 钥匙 and then the adding of effect 2, which leaves the first effect
  // alone.
  editHistory.undo();
  editHistory.undo();
  await expect.element(page.getByTitle('好感 + 3', { exact: true })).toBeVisible();
});

test('branches change places, and one is deleted after a question', async () => {
  const node = await openNewInteraction();
  const names = () => node().stage!.outputs.map(({ name }) => name);
  await click('添加分支');
  // The click goes to the last button of that name, so it is the new second branch that moves up.
  await click('上移分支（提高优先级）');
  expect(names()).toEqual(['分支 2', '分支 1']);

  await click('删除分支');
  await click('取消');
  await click('删除分支');
  expect(names()).toHaveLength(2);
  // By now 分支 1 stands last, so it is the one that goes, together with its button on the stage.
  await click('删除');
  expect(names()).toEqual(['分支 2']);
  expect(node().stage!.entities).toHaveLength(1);
});
