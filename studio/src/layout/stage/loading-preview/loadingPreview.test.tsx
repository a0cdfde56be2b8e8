/*
 * Drives the preview's hook through the transport of the stage session, with a stub attached as
 * the player's page. One test plays, pauses, lets the clock end and presses the plugin's buttons,
 * checking the simulation along the way. The transport is shared by the module, so the cleanup
 * detaches the page and closes the document.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { BOOT_PLUGIN_ID, createMinimalPloqSnapshot } from '#schema';
import { openDocument } from '#studio/state/document/openWork.ts';
import { showStage } from '#studio/state/view/navigation.ts';
import { getStageSession } from '../session/session.ts';
import { useLoadingScreenPreview } from './useLoadingScreenPreview.ts';

const transport = getStageSession().transportController;
const playerPage = { command: () => {} };

afterEach(() => {
  vi.useRealTimers();
  transport.detachRemote(playerPage);
  openDocument.close();
});

test('the pretended boot follows the transport, outlasts its clock, and is walked through by the screen’s buttons', async () => {
  openDocument.open(createMinimalPloqSnapshot(), null);
  showStage({ targetType: 'loading', targetId: 'loading' });
  transport.attachRemote(playerPage);
  // Only intervals are faked: ticks pass on demand, while promises and other timers run as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const onRequestPreview = vi.fn<() => void>();
  const { result, act } = await renderHook(() => useLoadingScreenPreview({ previewMode: true, onRequestPreview }));
  const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms));
  const press = (action: string) => act(() => result.current.onPluginAction(BOOT_PLUGIN_ID, action));

  await act(transport.play);
  // 20 ticks of 2 percent give the 40 expected below; the second after the pause adds nothing.
  await pass(2000);
  await act(transport.pause);
  await pass(1000);
  expect(onRequestPreview).toHaveBeenCalledOnce();
  expect(result.current).toMatchObject({ progress: 40, running: false, hostVariables: { __boot_progress: 40 } });

  await act(transport.play);
  // Stopped at its very end, the clock does not count as paused. The remaining 60 percent take 30
  // ticks, or 3000 ms.
  await act(() => transport.reportRemoteState(transport.getDuration(), false, 5));
  await pass(3000);
  expect(result.current).toMatchObject({ state: 'ready', running: false });

  await act(() => result.current.selectState('permission'));
  // The third press leaves the state at 'ready' and sets `completed` instead.
  for (const state of ['authorizing', 'ready', 'ready']) {
    await press('advance');
    expect(result.current.state).toBe(state);
  }
  expect(result.current.completed).toBe(true);
  await press('retry');
  expect(result.current).toMatchObject({ state: 'loading', progress: 0, running: true, completed: false });
});
