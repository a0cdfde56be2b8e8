import { expect, test, vi } from 'vitest';
import { story } from '#studio/state/edits/testStory.ts';
import { runDesktopPackagingPipeline } from '#studio/state/export/desktopPackage.ts';
import { agentBridgeDispatcher } from '../agent-bridge/dispatcher.ts';
import { openTestStudio } from '../testStudio.ts';

vi.mock('#studio/state/export/desktopPackage.ts');

test('one task runs at a time, can be asked about, and tells the agent how it ended', async () => {
  const pipeline = vi.mocked(runDesktopPackagingPipeline);
  const report = vi.spyOn(agentBridgeDispatcher, 'report');
  let fail: (error: Error) => void = () => undefined;
  pipeline.mockImplementationOnce(({ onProgress }) => {
    onProgress({ stage: 'transcoding', percent: 40, title: '转码', log: { kind: 'info', text: '一' } });
    onProgress({ stage: 'pack_copy', percent: 30, title: '复制' });
    return new Promise((_, reject) => (fail = reject));
  });
  const { call, refusal } = openTestStudio(story({}));
  const request = { platform: 'win32', appName: ' ', versionName: ' 2.0 ' };
  const [{ taskId }, second] = await Promise.all([
    call('project.packageDesktopApp', request),
    refusal('project.packageDesktopApp', request),
  ]);
  expect(second).toMatch(`PACKAGING_BUSY 已有打包任务在运行（taskId=${String(taskId)}）`);
  const poll = () => call('project.getDesktopPackagingTask', { taskId });
  await expect.poll(poll).toMatchObject({ status: 'running', stage: 'pack_copy', percent: 40, logs: [{ text: '一' }] });
  expect(pipeline.mock.lastCall?.[0].config.desktop).toMatchObject({
    appName: expect.stringMatching(/\S/),
    versionName: '2.0',
  });

  fail(new Error('无法读取 CANCELLED.mp4'));
  await expect.poll(poll).toMatchObject({ status: 'failed', percent: 40, error: '无法读取 CANCELLED.mp4' });

  pipeline.mockResolvedValueOnce({
    outputDir: 'out',
    executablePath: 'out/game.exe',
    totalBytes: 1,
    installerPath: null,
  });
  await call('project.packageDesktopApp', request);
  await expect
    .poll(() => report.mock.calls.map(([text]) => text))
    .toEqual([
      expect.stringContaining('【桌面打包未成功】'),
      expect.stringContaining('主程序：out/game.exe\n请把结果'),
    ]);
});
