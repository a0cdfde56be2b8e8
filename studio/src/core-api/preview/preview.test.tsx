/*
 * Tests opening an extension's view and collecting diagnostics, both through the tool calls a
 * client would make. A stub host stands in for the preview page. It is registered only when the
 * open request arrives as a window event, which is what makes it count as a new host. The second
 * test posts messages to the window as a player frame would, then reads them back.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { PLAYER_CONSOLE_SOURCE } from '#core';
import type { PloqRuntimeExtension } from '#schema';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { type PreviewHostBridge, registerPreviewHostBridge } from '../previewHost.ts';
import { openTestStudio } from '../testStudio.ts';
import { clearPreviewDiagnostics, collectPreviewDiagnostics } from './diagnostics.ts';

function hostShowing(module: string, viewId: string): PreviewHostBridge {
  const host = {
    patchStory: () => 'r1',
    mountModule: vi.fn(),
    capture: async () => null,
    getMountedAddress: () => ({ module, target: { kind: 'work' as const } }),
    getMountedView: () => ({ extensionId: 'ext.map', viewId, slot: 'overlay' }),
    isReady: () => true,
  };
  // The bridge is kept in a module variable, so it is unregistered when the test ends and cannot
  // reach the next one.
  onTestFinished(registerPreviewHostBridge(host));
  return host;
}

test('an extension is open once the frame that was asked for has drawn its view', async () => {
  const extension = { id: 'ext.map', enabled: true, bindings: [], views: [{ id: 'main', slot: 'overlay' }] };
  const { call, refusal } = openTestStudio({
    ...story({ scenes: [scene('a')] }),
    runtimeExtensions: [extension as unknown as PloqRuntimeExtension],
  });
  // The unknown view is refused before any request is sent, so no listener is needed yet.
  expect(await refusal('preview.openExtension', { extensionId: 'ext.map', viewId: 'x' })).toContain('（可用：main）');
  const asked = vi.fn(({ detail }: CustomEventInit<{ target: string }>) => hostShowing(detail!.target, 'main'));
  // Has to be in place before the call, which otherwise would wait for a host until its timeout.
  window.addEventListener('vts:open-inspect-target', asked, { once: true });
  expect(await call('preview.openExtension', { extensionId: 'ext.map' })).toMatchObject({ module: 'ext:ext.map:main' });
  // A scene without a `nodeId` has no valid target, so this fails although a host is there.
  expect(await call('preview.mountModule', { module: 'm', targetKind: 'scene' })).toMatchObject({ mounted: false });
  // The stub has a mounted address but its `capture` gives null, which is the timeout case.
  expect(await call('preview.capture')).toMatchObject({ captured: false, error: expect.stringContaining('timed out') });
});

test('the errors and warnings of player frames are kept, newest first', async () => {
  const { call } = openTestStudio(story({ scenes: [scene('a')] }));
  clearPreviewDiagnostics();
  collectPreviewDiagnostics();
  const relay = (level: string, args: unknown) =>
    window.dispatchEvent(new MessageEvent('message', { data: { source: PLAYER_CONSOLE_SOURCE, level, args } }));
  // The arguments are a bare object here, not a list, and are still kept as one entry.
  relay('warn', { a: 1 });
  relay('info', ['fine']);
  relay('error', [{ __type: 'Error', name: 'LoadError', message: 'bad' }, 'extra']);
  // `toMatchObject` also compares the length of an array, so this shows that the `info` message
  // was dropped.
  expect((await call('preview.getDiagnostics')).diagnostics).toMatchObject([
    { text: 'LoadError: bad extra' },
    { text: '{"a":1}' },
  ]);
});
