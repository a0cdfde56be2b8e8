/*
 * Drives the hook against an in-memory project folder and two conversations in the real session
 * store. The same message slot is filled with two versions of a task, one that reverts at once and
 * one that must ask first. The order of their start times relative to the other conversation's
 * task decides which of the two happens.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { render, renderHook } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot } from '#schema';
import { nextTask } from '#studio/platform/nextTask.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { agreementsInMemory, folderInMemory } from '#studio/state/operations/testFolder.ts';
import type { AgentUiMessage } from '../conversations/records.ts';
import { agentSessionStore } from '../conversations/store.ts';
import { noteTaskStart } from '../revert/handEdits.ts';
import { useRevertQuestions } from './useRevertQuestions.tsx';

test('taking back a task that wrote sources asks first, and names the extensions and conversations that go along', async () => {
  // One extension in development, whose manifest name is expected in the dialog.
  const disk = folderInMemory({ 'rain/extensions-dev/dice/manifest.json': '{"id":"dice","name":"骰子"}' });
  const project = {
    ...disk,
    readDirTreeIfExists: disk.readTree,
    readLocalState: async () => ({}),
    ...agreementsInMemory(),
  };
  vi.stubGlobal('vantoroDesktop', { project });
  openDocument.open(createMinimalPloqSnapshot(), 'rain');
  onTestFinished(() => openDocument.close());
  const other = agentSessionStore.createSession('加一座教堂');
  // This task started at 2, between the start times 3 and 1 used below.
  agentSessionStore.updateSessionMessages(other, () => [
    { role: 'assistant', text: '', taskId: 'other', startedAt: 2, hasModifications: true },
  ]);
  agentSessionStore.createSession();
  const activeSessionId = agentSessionStore.getActiveSessionId();
  const revertModification = vi.fn(async () => true);
  const session = { activeSessionId, revertModification } as unknown as Parameters<typeof useRevertQuestions>[0];
  const { result, act } = await renderHook(() => useRevertQuestions(session));
  // Replaces the active conversation's only message and clicks revert on it. The handler returns
  // nothing to await, so nextTask gives its asynchronous search time to finish.
  const takeBack = (task: Partial<AgentUiMessage>) =>
    act(async () => {
      agentSessionStore.updateSessionMessages(activeSessionId, () => [
        { role: 'assistant', text: '', taskId: 'task', ...task },
      ]);
      result.current.onRevertTurn(0);
      await nextTask();
    });

  // Records the open work as the task's starting state, so that the first revert finds no edits by
  // hand.
  noteTaskStart(activeSessionId, 'task', openDocument.current);
  // Started at 3, after the other task, and without a code checkpoint: there is nothing to ask.
  await takeBack({ hasModifications: true, startedAt: 3 });
  expect(revertModification.mock.calls).toEqual([[0]]);
  // Started at 1, so the other conversation's task came later, and the checkpoint brings the
  // sources in.
  await takeBack({ hasModifications: true, startedAt: 1, codeCheckpoint: 'abcdef0' });
  const question = await render(result.current.dialog);
  await expect.element(question.getByRole('dialog')).toHaveTextContent(/「加一座教堂」.*「骰子」/);
  // Still the one call from before: the second revert waits for an answer.
  expect(revertModification).toHaveBeenCalledOnce();
});
