import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import {
  deleteProject,
  isMemoryFallback,
  listProjects,
  loadMostRecentProject,
  loadProject,
  migrateProjectId,
  persistPloq,
} from './browserStore.ts';

const makeWork = (bundleId: string, title = bundleId) => createMinimalPloqSnapshot({ bundleId, title });

test('each user’s works lie in a database, the latest first, and move to a new id only where it is free', async () => {
  const user = `user-${crypto.randomUUID()}`;
  await persistPloq(user, makeWork('rain'));
  await persistPloq(user, makeWork('harbour'));
  await new Promise((resolve) => setTimeout(resolve, 2));
  const rain = await persistPloq(user, makeWork('rain', '雨夜'));
  const ids = async () => (await listProjects(user)).map(({ bundleId }) => bundleId);
  expect([await ids(), isMemoryFallback(user)]).toEqual([['rain', 'harbour'], false]);
  expect((await loadMostRecentProject(user))?.snapshot.main.meta.title).toBe('雨夜');

  await expect(migrateProjectId(user, rain, makeWork('harbour'))).rejects.toThrow('项目 ID harbour 已存在');
  const storm = await migrateProjectId(user, rain, makeWork('storm'));
  expect((await ids()).toSorted()).toEqual(['harbour', 'storm']);
  // Another tab has stored an edit since.
  const older = { ...storm, editedAt: 0 };
  await expect(migrateProjectId(user, older, makeWork('storm'))).rejects.toThrow('另一个标签页改过这部作品');
  await migrateProjectId(user, older, makeWork('fog'));
  expect((await ids()).toSorted()).toEqual(['fog', 'harbour', 'storm']);
  expect([await loadProject(user, 'rain'), await listProjects(`${user}-other`)]).toEqual([null, []]);
  await deleteProject(user, 'storm');
  expect((await ids()).toSorted()).toEqual(['fog', 'harbour']);
});
