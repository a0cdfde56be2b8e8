import { expect, onTestFinished, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot } from '#schema';
import { nextTask } from '#studio/platform/nextTask.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { agentSessionStore } from '../conversations/store.ts';
import { noteTaskStart } from '../revert/handEdits.ts';
import { useRevertQuestions } from './useRevertQuestions.tsx';

test('taking back a task that wrote sources asks first: the author may have gone on with them', async () => {
  openDocument.open(createMinimalPloqSnapshot(), '/works/rain');
  onTestFinished(() => openDocument.close());
  const activeSessionId = agentSessionStore.getActiveSessionId();
  const revertModification = vi.fn(async () => true);
  const session = { activeSessionId, revertModification } as unknown as Parameters<typeof useRevertQuestions>[0];
  const { result, act } = await renderHook(() => useRevertQuestions(session));
  const takeBack = (task: { hasModifications?: true; codeCheckpoint?: string }) =>
    act(async () => {
      agentSessionStore.updateSessionMessages(activeSessionId, () => [
        { role: 'assistant', text: '', taskId: 'task', ...task },
      ]);
      result.current.onRevertTurn(0);
      await nextTask();
    });

  noteTaskStart(activeSessionId, 'task', openDocument.current);
  await takeBack({ codeCheckpoint: 'abcdef0' });
  expect([result.current.dialog, revertModification.mock.calls]).toEqual([expect.anything(), []]);
  await takeBack({ hasModifications: true });
  expect(revertModification.mock.calls).toEqual([[0]]);
});
