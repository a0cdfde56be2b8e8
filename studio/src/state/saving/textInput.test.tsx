import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { OpenDocument } from '../document/OpenDocument.ts';
import { createProjectSaveController } from './saveController.ts';
import { bindProjectSaveInput } from './textInput.ts';

const ROOT = '/works/rain';
let opened: OpenDocument;
let field: HTMLInputElement;
let other: HTMLButtonElement;
let unbind: (() => void) | undefined;
const commit = vi.fn<(projectRoot: string, snapshot: PloqSnapshot) => Promise<void>>();
let controller: ReturnType<typeof createProjectSaveController>;

/** Each key changes the work, as fields of an inspector do. */
beforeEach(() => {
  commit.mockReset().mockResolvedValue();
  controller = createProjectSaveController({ commit, delayMs: 200 });
  opened = new OpenDocument();
  opened.open(createMinimalPloqSnapshot(), ROOT);
  opened.follow((_, snapshot) => controller.schedule(ROOT, snapshot));
  field = document.createElement('input');
  other = document.createElement('button');
  other.textContent = '保存';
  field.addEventListener('input', () => opened.work.edit((work) => ({ ...work, markdown: `${work.markdown}雨` })));
  document.body.append(field, other);
  unbind = bindProjectSaveInput(opened.work, controller);
});

afterEach(() => {
  unbind?.();
  opened.close();
  field.remove();
  other.remove();
});

test('what was typed is written as soon as the field is left', async () => {
  await userEvent.click(field);
  await userEvent.click(other);
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(commit).not.toHaveBeenCalled();

  controller.setDelayMs(30_000);
  await userEvent.type(field, '雨');
  await userEvent.click(other);
  await vi.waitFor(() => expect(commit).toHaveBeenCalledExactlyOnceWith(ROOT, opened.current, true));
});

test('a press in a notice finds what was typed unsaved, since it may ask for the newer version on the disk', async () => {
  controller.setDelayMs(30_000);
  other.className = 'notice';
  await userEvent.type(field, '雨');
  await userEvent.click(other);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(commit).not.toHaveBeenCalled();
});

test('a field that goes away while text is being composed in it does not hold the save back', async () => {
  field.focus();
  field.dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }));
  field.dispatchEvent(new InputEvent('input', { bubbles: true, isComposing: true }));
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(commit).not.toHaveBeenCalled();
  field.remove();
  await vi.waitFor(() => expect(commit).toHaveBeenCalled());
});
