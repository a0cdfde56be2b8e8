/** Packages the work as a background task, since it takes minutes. A model starts it and asks for its progress. */
import type { PloqSnapshot } from '#schema';
import type { DesktopApplication, DesktopPlatform, PackagingLogLine } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { type DesktopSection, loadPackagingConfig } from '#studio/state/export/packagingConfig.ts';
import { isAndroidPackageCancelled, type ReportPackaging } from '#studio/state/export/packagingJob.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { agentBridgeDispatcher } from '../agent-bridge/dispatcher.ts';
import { givenFields } from '../givenFields.ts';

const MAX_LOG_ENTRIES = 200;

export interface DesktopPackagingTask extends Partial<DesktopApplication> {
  taskId: string;
  platform: DesktopPlatform;
  status: 'running' | 'done' | 'failed' | 'cancelled';
  stage: string | null;
  /** The highest progress reported so far. */
  percent: number;
  title: string;
  detail?: string;
  logs: PackagingLogLine[];
  startedAt: number;
  finishedAt?: number;
  error?: string;
}

const packagingTasks = new Map<string, DesktopPackagingTask>();

type Overrides = Partial<
  Pick<DesktopSection, 'appName' | 'bundleId' | 'versionName' | 'versionCode' | 'makeInstaller' | 'transcodePreset'>
>;

/** Starts a packaging task. It is registered before the first `await`, so a second start is refused. */
export function startDesktopPackaging(
  params: Overrides & { platform: DesktopPlatform },
  context: StudioExecutionContext,
) {
  const running = [...packagingTasks.values()].find(({ status }) => status === 'running');
  if (running) {
    throw new StudioApiError(
      'PACKAGING_BUSY',
      `已有打包任务在运行（taskId=${running.taskId}），同一会话一次只允许一个打包任务；请先轮询到终态再提交新任务。`,
    );
  }
  const snapshot = context.getSnapshot();
  const started = { taskId: crypto.randomUUID(), status: 'running', platform: params.platform } as const;
  const task = { ...started, stage: null, percent: 0, title: '正在准备打包...', logs: [], startedAt: Date.now() };
  packagingTasks.set(task.taskId, task);
  void run(task, context.projectRoot, snapshot, params).then(() => notifyAgent(task, context));
  return started;
}

export function getDesktopPackagingTask({ taskId }: { taskId: string }): DesktopPackagingTask {
  const task = packagingTasks.get(taskId);
  if (!task) {
    throw new StudioApiError('TASK_NOT_FOUND', `未找到打包任务 ${taskId}（任务状态仅在提交它的 Studio 会话内可查）`);
  }
  return { ...task, logs: [...task.logs] };
}

function applyOverrides(
  base: DesktopSection,
  { appName, bundleId, versionName, versionCode, makeInstaller, transcodePreset }: Overrides,
): DesktopSection {
  const filled = (text: string | undefined) => text?.trim() || undefined;
  const texts = { appName: filled(appName), bundleId: filled(bundleId), versionName: filled(versionName) };
  return { ...base, ...givenFields({ ...texts, versionCode, makeInstaller, transcodePreset }) };
}

/** Runs the task. Never rejects: the result or error is written into the task. */
async function run(task: DesktopPackagingTask, projectRoot: string, snapshot: PloqSnapshot, overrides: Overrides) {
  const onProgress: ReportPackaging = ({ stage, percent, title, detail, log }) => {
    if (task.status !== 'running') return;
    Object.assign(task, { stage, percent: Math.max(task.percent, percent), title }, detail && { detail });
    if (log) task.logs = [...task.logs, log].slice(-MAX_LOG_ENTRIES);
  };
  try {
    const { runDesktopPackagingPipeline } = await import('#studio/state/export/desktopPackage.ts');
    const { title, bundleId } = snapshot.main.meta;
    const stored = await loadPackagingConfig(projectRoot, title, bundleId);
    const config = { ...stored, desktop: applyOverrides(stored.desktop, overrides) };
    const made = await runDesktopPackagingPipeline({
      projectRoot,
      snapshot,
      config,
      platform: task.platform,
      onProgress,
    });
    Object.assign(task, made, { status: 'done', percent: 100, title: '打包完成' });
  } catch (error) {
    task.status = isAndroidPackageCancelled(error) ? 'cancelled' : 'failed';
    task.error = errorText(error);
  }
  task.finishedAt = Date.now();
}

async function notifyAgent(task: DesktopPackagingTask, context: StudioExecutionContext): Promise<void> {
  const { platform, status, outputDir, executablePath, installerPath, installerProblem, error } = task;
  const lines =
    status === 'done'
      ? [
          `【桌面打包完成】平台 ${platform}，产物目录：${outputDir}`,
          `主程序：${executablePath}`,
          ...(installerPath ? [`安装包：${installerPath}`] : []),
          ...(installerProblem ? [`没有生成安装包：${installerProblem}`] : []),
          '请把结果播报给用户。',
        ]
      : [`【桌面打包未成功】平台 ${platform}，状态 ${status}：${error || '未知原因'}。请如实告知用户。`];
  await agentBridgeDispatcher
    .report(lines.join('\n'), '桌面打包任务', context)
    .catch((failure: unknown) => console.warn('[packaging]', failure));
}
