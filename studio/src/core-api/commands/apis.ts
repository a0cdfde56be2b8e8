import { z } from 'zod';
import { errorText } from '#studio/platform/errorText.ts';
import { stoppableCall } from '#studio/platform/stoppableCall.ts';
import { lookForChangedStory } from '#studio/registries/signals/storyFiles.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { defineStudioApi, type StudioApiDefinition, StudioApiError } from '#studio/state/operations/studioApi.ts';
import {
  type CommandRequest,
  DEFAULT_SANDBOX_TIMEOUT_MS,
  MAX_SANDBOX_TIMEOUT_MS,
  SANDBOX_ALLOWED_PROGRAMS,
  SandboxCommandError,
  validateSandboxCommand,
} from '../../../desktop/bridge/commandRules.ts';
import { markNewerStory, STORY_CHANGED } from '../knownWork.ts';
import { endingOf, lengthOf, withinRoom } from '../modelAnswers.ts';
import { runBesideSources } from '../code-files/checkpoints.ts';
import { warningsOf } from '../parameters.ts';

export const execApis: StudioApiDefinition[] = [
  defineStudioApi({
    id: 'exec.runCommand',
    category: 'exec',
    access: 'mutation',
    writeClass: 'session-side-effect',
    title: '在工程内运行命令',
    description:
      '在工程根目录下运行白名单命令，不经过 shell。macOS 上在系统沙盒中运行，禁止写出工程与联网。git 只能查看和提交，不能 push、reset --hard 或还原文件；禁止发布软件包。',
    parameters: z.object({
      argv: z
        .array(z.string())
        .min(1)
        .describe(
          `参数列表，第一项是程序名（${SANDBOX_ALLOWED_PROGRAMS.join('、')}），如 ["pnpm","test"]、["git","status"]`,
        ),
      cwdRelative: z.string().optional().describe('工作目录，相对工程根；默认工程根，禁止 ".."'),
      timeoutMs: z
        .number()
        .optional()
        .describe(`超时毫秒数，默认 ${DEFAULT_SANDBOX_TIMEOUT_MS}，最多 ${MAX_SANDBOX_TIMEOUT_MS}`),
    }),
    execute: runCommand,
    // The output keeps its end, which tells how the command went. The command is cut too, since the model knows it.
    toModel: ({ argv, stdout, stderr, ...result }, _, room) => {
      const errors = endingOf(stderr, room / 2);
      const command = { ...result, argv: withinRoom(argv, room / 4) };
      return {
        ...command,
        stdout: endingOf(stdout, room - lengthOf({ ...command, stderr: errors }) - 50),
        stderr: errors,
      };
    },
  }),
];

async function runCommand(request: CommandRequest, context: StudioExecutionContext) {
  const { projectRoot, signal } = context;
  try {
    const { argv, cwdRelative, timeoutMs } = validateSandboxCommand(request);
    if (!projectRoot) throw new StudioApiError('PROJECT_ROOT_REQUIRED', '当前没有打开的工程，无法运行命令');
    const run = globalThis.vantoroDesktop?.project.runSandboxCommand;
    if (!run) throw new StudioApiError('UNSUPPORTED_OPERATION', '当前环境不支持在工程内运行命令');
    const before = await markNewerStory(projectRoot);
    const { cwd: _, ...result } = await runBesideSources(context, () =>
      stoppableCall(signal, (jobId) => run(projectRoot, { argv, cwdRelative, timeoutMs }, jobId)),
    ).finally(lookForChangedStory);
    const after = await markNewerStory(projectRoot);
    return { ...result, cwdRelative, ...warningsOf(after && after !== before ? [STORY_CHANGED] : []) };
  } catch (error) {
    if (error instanceof StudioApiError) throw error;
    throw new StudioApiError(
      error instanceof SandboxCommandError ? error.errorCode : 'COMMAND_FAILED',
      errorText(error),
    );
  }
}
