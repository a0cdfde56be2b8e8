/*
 * Checks that a missing file blocks the export summary when a reachable node uses it, and adds no
 * error when only an unreachable scene does.
 */
import { expect, test, vi } from 'vitest';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { openTestStudio } from '../testStudio.ts';

test('a work is not ready for export while a file is missing that viewers would come to', async () => {
  vi.stubGlobal('vantoroDesktop', { project: { pathExists: async (path: string) => path.endsWith('a.mp4') } });
  const { call } = openTestStudio(
    story({
      scenes: [
        scene('a', [10], { isEntry: true, videoAssetId: 'a.mp4' }),
        scene('loose', [10], { videoAssetId: 'old.mp4' }),
      ],
      interactions: [choice('q', ['go'], { label: '门', videoAssetId: 'nope.mp4', bgm: { audioAssetId: 'nope.mp4' } })],
      connections: ['a at-10 q'],
    }),
  );
  const { readyForExport, errorsCount, issues } = await call('project.getPloqExportSummary');
  // `old.mp4` is missing too but adds nothing, since no connection leads to `loose`. `nope.mp4` is
  // used twice and counts once.
  expect([readyForExport, errorsCount]).toEqual([false, 1]);
  expect(issues).toContainEqual({
    severity: 'error',
    message: expect.stringMatching(/nope\.mp4（用于 门）/),
    chapterIndex: 0,
    nodeId: 'q',
  });
});
