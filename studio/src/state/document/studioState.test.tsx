/*
 * Runs the studio's state hook in a real browser page and checks what it draws, what the recycle
 * bin holds and what gets stored. `openStudio` renders the hook inside its providers, logs a line
 * for each render and returns `open`, which switches to another folder. The two folder tests stub
 * a desktop bridge whose files live in the map `files`; the last test signs a user in instead and
 * lists that user's stored works. The map and the agent count outlive a test, so both are reset
 * after each one.
 */
import { type ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderHook } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { agentTaskActiveStore } from '#studio/agent/taskActivity.ts';
import { DialogProvider } from '#studio/auth/dialogs.tsx';
import { ProjectRootProvider, useProjectRootState } from '#studio/auth/projectRoot.tsx';
import { AuthContext, type AuthUser, useAuth } from '#studio/auth/session/index.ts';
import { ShortcutProvider } from '#studio/settings/shortcuts/ShortcutProvider.tsx';
import { readAllRecycleBinEntries } from '../edits/recycleBin.ts';
import { getSaveStatus, triggerSaveRetry } from '../saving/saveStatus.ts';
import { listProjects } from './browserStore.ts';
import { bindSnapshotToRoot } from './snapshotRoots.ts';
import { useStudioState } from './useStudioState.ts';

const files = new Map<string, string>();
const project = {
  // A path that was never written reads as null, not as an empty text.
  readTextFileIfExists: async (path: string) => files.get(path) ?? null,
  writeTextFile: async (path: string, text: string) => void files.set(path, text),
};

beforeEach(() => vi.stubGlobal('fetch', async () => Response.json({ success: true, bindings: {} })));
afterEach(() => {
  files.clear();
  agentTaskActiveStore.set(0);
});

/**
 * Without `userId` the context holds no user, and `usePloqProject` then opens no stored browser
 * work.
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
      const studio = useStudioState();
      const [projectRoot, setProjectRoot] = useProjectRootState();
      // Logs the root and the title as one line. `open` uses the root as the title, so the two
      // halves differ if a folder is drawn with another one's work, as in `/works/harbour
      // /works/rain`.
      drawn.push(`${projectRoot} ${studio.snapshot?.main.meta.title ?? null}`);
      return { ...studio, setProjectRoot };
    },
    { wrapper: Window },
  );
  /** As the page does it: React decides by itself when to draw. */
  const open = async (root: string | null) => {
    const snapshot = root === null ? null : createMinimalPloqSnapshot({ title: root });
    if (root !== null && snapshot) bindSnapshotToRoot(snapshot, root);
    await Promise.resolve();
    result.current.updateSnapshot(snapshot);
    result.current.setProjectRoot(root);
    // Waits until the latest render shows both values; after `open(null)` that line is `null
    // null`.
    await expect.poll(() => drawn.at(-1)).toBe(`${root} ${root}`);
  };
  return { result, act, open, drawn };
}

const sceneIds = (work: PloqSnapshot | null) => work?.chapters[0]?.scenes.map(({ id }) => id);

test('a folder is never drawn with another one’s work, not even while an agent slows the drawing down', async () => {
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project });
  const { result, act, open, drawn } = await openStudio();
  await open('/works/rain');
  await act(() => agentTaskActiveStore.set(1));
  await act(() => result.current.handleAddChapter());
  await open('/works/harbour');
  await open(null);
  // The set drops repeats but keeps the order of first appearance, so a mixed line from any render
  // would show up as an extra element. Closing the folder adds nothing, since `null null` is there
  // from the start.
  expect([...new Set(drawn)]).toEqual(['null null', '/works/rain /works/rain', '/works/harbour /works/harbour']);
});

test('keys undo and redo a deletion, and the recycle bin follows', async () => {
  vi.stubGlobal('vantoroDesktop', { apiRequest: () => undefined, project });
  const { result, act, open } = await openStudio();
  await open('/works/rain');
  // Control stays down while the keys are typed in turn, so `zy` undoes and then redoes.
  const press = (keys: string) => act(() => userEvent.keyboard(`{Control>}${keys}{/Control}`));
  const binned = async () => (await readAllRecycleBinEntries('/works/rain')).length;

  await act(() => result.current.handleDeleteNode('scene-entry'));
  await press('zy');
  // The undo takes the entry out of the bin and the redo puts it back, which leaves exactly one.
  expect([sceneIds(result.current.snapshotRef.current), await binned()]).toEqual([[], 1]);
  await press('z');
  expect([sceneIds(result.current.snapshotRef.current), await binned()]).toEqual([['scene-entry'], 0]);

  await press('y');
  const [entry] = await readAllRecycleBinEntries('/works/rain');
  await act(() => expect(result.current.handleRestoreRecycleBinEntry(entry!)).toBe(true));
  // The first undo takes back the restore. The second must not bring the scene back, because
  // restoring the entry invalidated the undo of its deletion.
  await press('zz');
  expect(sceneIds(result.current.snapshotRef.current)).toEqual([]);
});

test('in a plain browser the user’s work opens, and a retry stores what has just been written', async () => {
  // A fresh id keeps works stored by an earlier run out of the list.
  const userId = `user-${crypto.randomUUID()}`;
  const { result, act } = await openStudio(userId);
  await expect.poll(() => result.current.snapshot).not.toBeNull();
  await act(() => result.current.handleUpdateMarkdown('drops'));
  await act(triggerSaveRetry);
  expect((await listProjects(userId)).map(({ snapshot }) => snapshot.markdown)).toEqual(['drops']);
  expect(getSaveStatus().status).toBe('saved');
  await act(() => result.current.handleDeleteNode('scene-entry'));
  // With no project root there is no recycle bin to write to, so the deletion creates no file.
  expect(files.size).toBe(0);
});
