/*
 * Drives the variables pane and the chapter list in a real browser, with the keyboard, the mouse
 * and the dialogs a user would meet. The work under test is a plain variable: panels read it when
 * drawn, edits replace it, and a counter in the host forces the next drawing. Assertions look
 * partly at the page and partly at the work itself. Within a test the steps build on each other,
 * so their order matters.
 */
import { useState } from 'react';
import { afterAll, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { DialogHost, DialogProvider, useDialog } from '#studio/components/dialog/dialogs.tsx';
import { StoryChaptersSection } from '#studio/layout/chapters/StoryChaptersSection.tsx';
import { setDialogPush } from '#studio/registries/dialogs.ts';
import { getOutlineCommandHandlers } from '#studio/registries/handlers.ts';
import { withoutProp, withoutVariable } from '#studio/state/document/variableDeletion.ts';
import {
  addChapterToSnapshot,
  deleteChapterFromSnapshot,
  reorderChaptersInSnapshot,
  updateChapterDataInSnapshot,
} from '#studio/state/edits/chapters.ts';
import { VariablesAndPropsPane } from './VariablesAndPropsPane.tsx';

// The push function belongs to a rendered host, so it is taken out of the registry at the end.
afterAll(() => setDialogPush(null));

/**
 * Replaced by each call of open, so a test starts from a fresh work.
 */
let work: PloqSnapshot;

/** Draws a panel of a new work, and draws it anew after each edit. */
async function open(panel: (edit: (change: (old: PloqSnapshot) => PloqSnapshot | null) => void) => React.ReactNode) {
  work = createMinimalPloqSnapshot();
  function Host() {
    // The count is never read; changing it makes React draw again, which assigning to work does
    // not.
    const [, setEdits] = useState(0);
    // Lets dialogs opened through the registry appear in the DialogHost below.
    setDialogPush(useDialog().push);
    return panel((change) => {
      // A change that returns null leaves the work as it was.
      work = change(work) ?? work;
      setEdits((count) => count + 1);
    });
  }
  return render(
    <DialogProvider>
      <div style={{ width: 340 }}>
        <Host />
      </div>
      <DialogHost />
    </DialogProvider>,
  );
}

const tabs = () => [...document.querySelectorAll('[role=tab]')].map(({ textContent }) => textContent);
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

test('variables and props are made, named and deleted by the keyboard', async () => {
  const onForceSubTabConsumed = vi.fn<() => void>();
  // Read by the panel on each drawing, so assigning it later has no effect until the next edit.
  let forceSubTab: 'items' | undefined;
  await open((edit) => (
    <VariablesAndPropsPane
      snapshot={work}
      onUpdateVariables={(change) => edit((old) => ({ ...old, variables: change(old.variables) }))}
      onDeleteVariableCascade={(name) => edit((old) => withoutVariable(old, name))}
      onDeletePropCascade={(id) => edit((old) => withoutProp(old, id))}
      forceSubTab={forceSubTab}
      onForceSubTabConsumed={onForceSubTabConsumed}
    />
  ));
  await expect.element(page.getByText('暂无数值变量')).toBeVisible();
  for (const name of ['金币', '体力', '信任']) {
    await button('新增变量').click();
    // Typed without clicking a field: this works only if the new entry's name field has the focus
    // and its generated name is selected.
    await userEvent.keyboard(`${name}{Enter}`);
  }
  expect(tabs()).toEqual(['金币', '体力', '信任']);

  await page.getByLabelText('Max').fill('10');
  await userEvent.keyboard('{Enter}');
  await page.getByRole('group', { name: '初始数值' }).getByRole('textbox').fill('15');
  await page.getByLabelText('数值/道具变动时在画面侧边浮出提醒').click();
  // One click sets only enabled; the other fields are the defaults filled in around it.
  const toast = { enabled: true, iconAssetId: '', side: 'right', durationMs: 2000, textTemplate: '' };
  // Index 2 is the variable added last, whose sheet is still open. The 15 typed above is held to
  // the maximum of 10.
  expect(work.variables.importantInfo[2]).toMatchObject({ initialValue: 10, max: 10, changeToast: toast });

  await page.getByRole('tab', { name: '信任' }).click();
  // From the last tab, ArrowRight wraps to the first, so Delete asks about 金币.
  await userEvent.keyboard('{ArrowRight}{Delete}');
  await expect.element(page.getByText('确认删除变量「金币」吗？')).toBeVisible();
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.poll(tabs).toEqual(['体力', '信任']);
  // The neighbour has moved to index 0 and taken the focus, so the keyboard can go on from there.
  await expect.element(page.getByRole('tab', { name: '体力' })).toHaveFocus();

  // Takes effect with the drawing that the next deletion causes.
  forceSubTab = 'items';
  await userEvent.keyboard('{Delete}{Tab}{Enter}');
  await expect.element(page.getByText('暂无道具线索')).toBeVisible();
  expect(onForceSubTabConsumed).toHaveBeenCalled();
});

test('chapters are renamed, moved and deleted', async () => {
  // Hands the edit function to the test, to change the work from outside the panel. The ! is
  // needed because the compiler can't see that the callback assigns it.
  let assistant!: (change: (old: PloqSnapshot) => PloqSnapshot | null) => void;
  await open((edit) => {
    assistant = edit;
    return (
      <StoryChaptersSection
        chapters={work.chapters}
        images={work.resources?.images}
        selectedChapterIndex={0}
        onSelectChapter={() => undefined}
        onAddChapter={() => edit(addChapterToSnapshot)}
        onDeleteChapter={(index) => edit((old) => deleteChapterFromSnapshot(old, index))}
        onReorderChapter={(from, to) => edit((old) => reorderChaptersInSnapshot(old, from, to))}
        onUpdateChapter={(index, fields) => edit((old) => updateChapterDataInSnapshot(old, index, fields))}
      />
    );
  });
  const titles = () => work.chapters.map(({ title }) => title);
  const row = (name: RegExp) => page.getByRole('listitem').getByRole('button', { name });
  await row(/序章/).click({ button: 'right' });
  // The only chapter of a work offers no deletion.
  await expect.element(page.getByRole('menuitem', { name: '删除章节' })).not.toBeInTheDocument();
  await userEvent.keyboard('{Escape}');

  await button('新增章节').click();
  await row(/新剧集/).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '章节属性与访问' }).click();
  const name = page.getByRole('textbox', { name: '章节名称' });
  // A name of spaces alone can't be saved, while spaces around a real name are trimmed, as the
  // titles below show.
  await name.fill('  ');
  await expect.element(button('保存章节')).toBeDisabled();
  await name.fill(' 雨夜 ');
  await userEvent.keyboard('{Enter}');
  await expect.poll(titles).toEqual(['第一章 序章', '雨夜']);

  await userEvent.dragAndDrop(row(/雨夜/), row(/序章/));
  expect(titles()).toEqual(['雨夜', '第一章 序章']);
  // Alt with an arrow key moves the chapter whose row has the focus.
  (row(/雨夜/).element() as HTMLElement).focus();
  await userEvent.keyboard('{Alt>}{ArrowDown}{/Alt}');
  expect(titles()).toEqual(['第一章 序章', '雨夜']);

  await row(/序章/).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '删除章节' }).click();
  await expect.element(page.getByText('「第一章 序章」')).toBeVisible();
  // The assistant moves it while the question is open.
  assistant((old) => reorderChaptersInSnapshot(old, 0, 1));
  // The question was asked about index 0, but that chapter is now at index 1. It is still the one
  // deleted, so the deletion follows the chapter and not its old position.
  await button('确认删除').click();
  await expect.poll(titles).toEqual(['雨夜']);

  await button('新增章节').click();
  // Asks for the deletion through the command registry and not the menu. Were no handler
  // registered, no question would open and the click below would fail.
  getOutlineCommandHandlers().onDeleteChapter?.(1);
  await button('确认删除').click();
  await expect.poll(titles).toEqual(['雨夜']);
});
