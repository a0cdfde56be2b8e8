/*
 * Runs the studio's document hooks in a real browser page, with a stubbed desktop bridge whose
 * files live in a map. The open document is module state, so edits made through a hook, a key
 * press or the work itself meet in the same place, and teardown has to close it. One helper
 * renders the hooks and logs what each render saw. The other captures the handlers a window
 * registers, so that a test can play the main process that asks it to close.
 */
import { type ReactNode } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { userEvent } from 'vitest/browser';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { AuthContext, type AuthUser, useAuth } from '#studio/auth/session/context.ts';
import { DialogProvider } from '#studio/components/dialog/dialogs.tsx';
import { listProjects } from '#studio/state/document/browserStore.ts';
import { openDocument, useShownWork } from '#studio/state/document/openWork.ts';
import { usePloqProject } from '#studio/state/document/usePloqProject.ts';
import { readAllRecycleBinEntries } from '#studio/state/edits/recycleBin.ts';
import { changeRecycleBinIn } from '#studio/state/edits/testRecycleBin.ts';
import { restoreRecycleBinEntry, useChapterEditor } from '#studio/state/edits/useChapterEditor.ts';
import { ProjectRootProvider, useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { agentTaskActiveStore } from '#studio/state/history/taskActivity.ts';
import { lastWrites } from '#studio/state/saving/lastWrites.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { getSaveStatus, triggerSaveRetry } from '#studio/state/saving/saveStatus.ts';
import { ShortcutProvider } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { useDocumentEditShortcuts } from './editHistoryHooks.ts';
import { useCloseHandshake } from './closeWindow.ts';

/**
 * Stands in for the disk behind the bridge. A path that was never written reads as null instead of
 * failing.
 */
const files = new Map<string, string>();
const project = {
  readTextFileIfExists: async (path: string) => files.get(path) ?? null,
  writeTextFile: async (path: string, text: string) => void files.set(path, text),
  changeRecycleBin: changeRecycleBinIn(files),
  commitSnapshot: vi.fn(async () => ({ originals: null })),
};

beforeEach(() => vi.stubGlobal('fetch', async () => Response.json({ success: true, bindings: {} })));
// The open work, the files and the agent counter live outside React, so they would otherwise carry
// over into the next test.
afterEach(() => {
  openDocument.close();
  files.clear();
  agentTaskActiveStore.set(0);
});

/**
 * Without a user id the auth context holds a null user; the rest of that context is passed on
 * unchanged.
 */
async function openStudio(userId?: string) {
  const drawn: string[] = [];
  function Window({ children }: { children: ReactNode }) {
    const user = userId ? ({ userId } as AuthUser) : null;
    return (
      <AuthContext value={{ ...useAuth(), user }}>
        <DialogProvider>
          <ShortcutProvider>
            <ProjectRootProvider>{children}</ProjectRootProvider>
          </ShortcutProvider>
        </DialogProvider>
      </AuthContext>
    );
  }
  const { result, act } = await renderHook(
    () => {
      usePloqProject();
      useDocumentEditShortcuts();
      // Root and title are read in the same render and logged as one string, so a render that
      // mixed two works would leave an entry such as "/works/harbour /works/rain".
      drawn.push(`${useProjectRoot()} ${useShownWork()?.main.meta.title ?? null}`);
      return useChapterEditor();
    },
    { wrapper: Window },
  );
  /** As the page does it: React decides by itself when to draw. */
  const open = async (root: string | null) => {
    // The title equals the root, so a correct draw shows the same string twice, and a closed
    // document gives "null null".
    const snapshot = root === null ? null : createMinimalPloqSnapshot({ title: root });
    await Promise.resolve();
    openDocument.open(snapshot, root);
    await expect.poll(() => drawn.at(-1)).toBe(`${root} ${root}`);
  };
  return { result, act, open, drawn };
}

/**
 * Gives undefined when there is no work or no chapter, but an empty list when the chapter has lost
 * its scenes.
 */
const sceneIds = (work: PloqSnapshot | null) => work?.chapters[0]?.scenes.map(({ id }) => id);

test('a folder is never drawn with another one’s work, not even while an agent slows the drawing down', async () => {
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project });
  const { result, act, open, drawn } = await openStudio();
  await open('/works/rain');
  await act(() => agentTaskActiveStore.set(1));
  await act(() => result.current.addChapter());
  await open('/works/harbour');
  await open(null);
  // The set drops repeated draws and keeps the order of first appearance. Closing at the end draws
  // "null null" again, which adds no fourth entry.
  expect([...new Set(drawn)]).toEqual(['null null', '/works/rain /works/rain', '/works/harbour /works/harbour']);
});

test('keys undo and redo a deletion, and the recycle bin follows once the nodes that came back are saved', async () => {
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project });
  const { result, act, open } = await openStudio();
  await open('/works/rain');
  // Control stays down for the whole string, so "zy" is an undo followed by a redo.
  const press = (keys: string) => act(() => userEvent.keyboard(`{Control>}${keys}{/Control}`));
  const binned = async () => (await readAllRecycleBinEntries('/works/rain')).length;

  await act(() => result.current.deleteNode('scene-entry'));
  await press('zy');
  // Saves now instead of waiting, so the bin is read after the deletion has been stored.
  await projectSaveController.flush();
  expect([sceneIds(openDocument.current), await binned()]).toEqual([[], 1]);
  const binnedInSave = vi.fn(binned);
  // For one save, the bin is counted while the commit is still running. It must still hold 1 entry
  // then, and drops to 0 afterwards; emptying it earlier would lose the scene if that save failed.
  project.commitSnapshot.mockImplementationOnce(async () => (await binnedInSave(), { originals: null }));
  await press('z');
  await expect.poll(binned).toBe(0);
  expect(sceneIds(openDocument.current)).toEqual(['scene-entry']);
  expect(binnedInSave).toHaveResolvedWith(1);

  await press('y');
  const [entry] = await readAllRecycleBinEntries('/works/rain');
  await act(() => expect(restoreRecycleBinEntry(openDocument.work, entry!)).toBe(true));
  await press('zz');
  expect(sceneIds(openDocument.current)).toEqual([]);

  // The note lies outside the rendered tree and has lost focus before the undo keys are pressed.
  // Pressing them more often than there are edits to undo must not reach the text typed into it.
  const note = document.body.appendChild(document.createElement('textarea'));
  onTestFinished(() => note.remove());
  await userEvent.type(note, '雨');
  note.blur();
  await press('zzzz');
  expect(note.value).toBe('雨');
});

test('in a plain browser the user’s work opens, and a retry stores what has just been written', async () => {
  // A fresh id keeps this user's stored projects apart from those of earlier runs, so the list
  // below holds exactly one.
  const userId = `user-${crypto.randomUUID()}`;
  const { result, act } = await openStudio(userId);
  await expect.poll(() => openDocument.current).not.toBeNull();
  await act(() => void openDocument.work.edit((work) => ({ ...work, markdown: 'drops' })));
  await act(triggerSaveRetry);
  expect((await listProjects(userId)).map(({ snapshot }) => snapshot.markdown)).toEqual(['drops']);
  expect(getSaveStatus().status).toBe('saved');
  await act(() => result.current.deleteNode('scene-entry'));
  // The deletion must not reach the map behind the desktop bridge either.
  expect(files.size).toBe(0);
});

/** A window whose main process can ask it to close. */
async function openClosableWindow() {
  // Keyed by the bridge's event name; a second registration under the same name replaces the
  // first.
  const listeners: Record<string, (event: object) => unknown> = {};
  const listenTo = (name: string) => (listener: (event: object) => unknown) => {
    listeners[name] = listener;
    return () => undefined;
  };
  const events = ['onImportProgress', 'onFlushBeforeClose', 'onFlushTimeout'].map((name) => [name, listenTo(name)]);
  const [ackFlushBeforeClose, commitSnapshot] = [vi.fn(), vi.fn(async () => ({ originals: null }))];
  vi.stubGlobal('vantoroDesktop', { project: { ...Object.fromEntries(events), ackFlushBeforeClose, commitSnapshot } });
  // Rendering the hook registers the listeners, so it must come after the bridge is stubbed.
  await renderHook(() => useCloseHandshake(true));
  return { listeners, ackFlushBeforeClose, commitSnapshot };
}

test('what is edited while a closing window still writes is saved too', async () => {
  const { listeners, ackFlushBeforeClose, commitSnapshot } = await openClosableWindow();
  openDocument.open(createMinimalPloqSnapshot(), '/works/rain');
  const type = (markdown: string) => openDocument.work.edit((work) => ({ ...work, markdown }));
  // Waits until the first commit has been called, then one timer turn longer, so "late" is typed
  // after the commit has received its entries. Only a further commit can contain it.
  const writeSlowly = async () => {
    await vi.waitFor(() => expect(commitSnapshot).toHaveBeenCalled());
    await new Promise((resolve) => setTimeout(resolve));
    type('late');
  };
  lastWrites.add(writeSlowly);
  // The set of last writes is shared by the module, so the entry has to be taken out again.
  onTestFinished(() => void lastWrites.delete(writeSlowly));
  type('early');
  await listeners.onFlushBeforeClose!({ id: 0 });
  expect(ackFlushBeforeClose).toHaveBeenCalledWith(0, true);
  expect(JSON.stringify(commitSnapshot.mock.lastCall)).toContain('late');
});

test('a window that still imports files closes only when asked twice', async () => {
  const { listeners, ackFlushBeforeClose } = await openClosableWindow();
  // The index serves as the request id: request 0 arrives while copying and is refused, request 1
  // arrives after "done" and is granted.
  for (const [id, phase] of ['copying', 'done'].entries()) {
    listeners.onImportProgress!({ phase });
    await listeners.onFlushBeforeClose!({ id });
  }
  expect(ackFlushBeforeClose.mock.calls).toEqual([
    [0, false],
    [1, true],
  ]);
});
