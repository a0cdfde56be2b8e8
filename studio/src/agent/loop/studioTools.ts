/** Turns the studio's tool operations into tools for the model. */
import { assertMeant, describeOpenWork, knownAfter, markNewerStoryInPassing } from '#studio/core-api/knownWork.ts';
import { loadStudioApis } from '#studio/core-api/loadStudioApis.ts';
import { isImageResult } from '#studio/core-api/modelAnswers.ts';
import { runStudioApi } from '#studio/core-api/registry.ts';
import { apiToMcpTool, type McpToolDescriptor } from '#studio/core-api/toolDescriptors.ts';
import type { KnownWork } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import {
  type ApprovalPolicy,
  resolveRequiresConfirm,
  type StudioApiCategory,
  type StudioApiDefinition,
  StudioApiError,
} from '#studio/state/operations/studioApi.ts';
import { MAX_TOOL_CHARS } from '../context/history.ts';
import type { AgentTool, AgentToolContext } from './messages.ts';

type ContextFor = (call: AgentToolContext) => StudioExecutionContext;

const descriptors = new WeakMap<StudioApiDefinition, McpToolDescriptor>();

/** Whether a call uses the views, such as the simulator. Such calls share them, so a task runs them one by one. */
const usesScreen = ({ id, category }: StudioApiDefinition): boolean =>
  ['view', 'simulator', 'preview'].includes(category) || id === 'stage.captureScreenshot';

function convertStudioApiToAgentTool(
  definition: StudioApiDefinition,
  contextFor: ContextFor,
  choice: ToolChoice,
): AgentTool {
  const descriptor = descriptors.get(definition) ?? apiToMcpTool(definition);
  descriptors.set(definition, descriptor);
  const isQuery = definition.access === 'query';
  return {
    name: definition.id.replaceAll('.', '_'),
    description: descriptor.description,
    parameters: descriptor.inputSchema,
    mayOverlap: isQuery && !usesScreen(definition),
    retrySafe: definition.retrySafe ?? isQuery,
    requiresConfirm: resolveRequiresConfirm(definition, choice.approval),
    async execute(args, call) {
      try {
        const context = contextFor(call);
        await assertMeant(choice.knownWork, definition, args, context, markNewerStoryInPassing);
        const before = describeOpenWork(context);
        const { result, toModel } = await runStudioApi(definition, args, context);
        choice.knownWork = knownAfter(choice.knownWork, definition.id, before, describeOpenWork(context));
        return isImageResult(result)
          ? { success: true, data: result.data, images: result.images }
          : { success: true, data: result, forModel: toModel(MAX_TOOL_CHARS) };
      } catch (error) {
        const errorCode = error instanceof StudioApiError ? error.errorCode : 'API_EXECUTION_FAILED';
        return { success: false, data: { errorCode, error: errorText(error), recoverableByModel: true } };
      }
    },
  };
}

interface ToolChoice {
  allowedCategories?: StudioApiCategory[];
  readonlyOnly?: boolean;
  approval?: ApprovalPolicy;
  /** What the model knows of the work. A change that was meant for another work or chapter is refused. */
  knownWork?: KnownWork | null;
}

/** The tools in chat mode: the assistant only gives advice, so it can only read the help. */
export const CHAT_TOOLS: ToolChoice = { allowedCategories: ['help'], readonlyOnly: true };

export async function generateAgentTools(contextFor: ContextFor, options: ToolChoice): Promise<AgentTool[]> {
  const choice = { ...options };
  const definitions = (await loadStudioApis()).getAllDefinitions();
  if (definitions.length === 0) throw new Error('领域 API 尚未注册，无法生成智能体工具');
  return definitions
    .filter(({ category }) => options.allowedCategories?.includes(category) ?? true)
    .filter(({ access }) => !options.readonlyOnly || access === 'query')
    .map((definition) => convertStudioApiToAgentTool(definition, contextFor, choice))
    .toSorted((a, b) => a.name.localeCompare(b.name));
}
