/** What this window answers to outside AI clients. */
import { getCurrentAuthUser } from '#studio/auth/session/account.ts';
import { agentBridgeDispatcher } from '#studio/core-api/agent-bridge/dispatcher.ts';
import { assertMeant, assertSameChapter, describeOpenWork, knownAfter } from '#studio/core-api/knownWork.ts';
import { loadStudioApis } from '#studio/core-api/loadStudioApis.ts';
import { apiToMcpTool, type McpToolDescriptor } from '#studio/core-api/toolDescriptors.ts';
import type { AgentChatRequest, AgentTaskRequest, McpApiAnswer, McpApiCall } from '#studio/platform/desktopBridge.ts';
import type { OpenWork } from '#studio/state/document/openWork.ts';
import { type StudioApiDefinition, StudioApiError } from '#studio/state/operations/studioApi.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { paidFeaturePayload } from '../../desktop/bridge/mcp.ts';

const contextOf = (work: OpenWork) =>
  createStudioExecutionContext(work, { caller: { source: 'agent', id: 'mcp-external', name: 'MCP Client' } });

/** Pictures don't count. Many clients refuse more than 25,000 tokens, and a Chinese character may be one. */
const MAX_ANSWER_CHARS = 20_000;

/**
 * Finds the operation, checks the call against what the client knows, runs it, and returns the
 * result with updated knowledge for the next call. An error at any step rejects the promise, and
 * then no new `knownWork` is returned.
 */
export async function callApi(work: OpenWork, call: McpApiCall): Promise<McpApiAnswer> {
  const { apiId, params, knownWork, isWhole } = call;
  const registry = await loadStudioApis();
  const definition = registry.get(apiId);
  if (!definition) throw new StudioApiError('API_NOT_FOUND', `未找到注册的领域 API: ${apiId}`);
  const context = contextOf(work);
  // This check comes before the operation runs, so a call that it rejects has changed nothing yet.
  await assertMeant(knownWork, definition, params, context);
  // Taken before the run, because `knownAfter` needs the state on both sides of the operation.
  const before = describeOpenWork(context);
  // The check sits in the getter, so it runs whenever a mutation asks for the active chapter, even
  // after an await, when the author may have switched chapters. Other operations get the index
  // unchecked.
  const getActiveChapterIndex = () => {
    const index = context.getActiveChapterIndex();
    if (definition.access === 'mutation')
      assertSameChapter(knownWork?.shownChapterId, index, context.getSnapshot().chapters);
    return index;
  };
  // Only the operation gets this copy. `describeOpenWork` keeps the plain context and so doesn't
  // trigger the chapter check.
  const inChapter = { ...context, getActiveChapterIndex };
  // A whole answer is run without a size limit; otherwise `answer` is given the limit of 20,000
  // characters.
  const data = await (isWhole
    ? registry.execute(apiId, params, inChapter)
    : registry.answer(apiId, params, inChapter, MAX_ANSWER_CHARS));
  return { data, knownWork: knownAfter(knownWork, apiId, before, describeOpenWork(context)) };
}

/**
 * Keyed by the definition object, not its id: a replaced definition gets a new descriptor, and the
 * entry for the old one can be garbage collected.
 */
const descriptors = new WeakMap<StudioApiDefinition, McpToolDescriptor>();

export async function listTools(): Promise<{ tools: McpToolDescriptor[] }> {
  const tools = (await loadStudioApis()).getAllDefinitions().map((definition) => {
    const descriptor = descriptors.get(definition) ?? apiToMcpTool(definition);
    descriptors.set(definition, descriptor);
    return descriptor;
  });
  return { tools };
}

export function describeProject(work: OpenWork) {
  const context = contextOf(work);
  const { chapters, variables } = context.getSnapshot();
  const activeChapterIndex = context.getActiveChapterIndex();
  // Undefined if the index matches no chapter, as with an empty list; the fields below then fall
  // back to the placeholder title and counts of 0.
  const chapter = chapters[activeChapterIndex];
  return {
    projectRoot: context.projectRoot,
    totalChapters: chapters.length,
    activeChapterIndex,
    activeChapterTitle: chapter?.title || chapter?.label || '未命名章节',
    activeChapterStats: {
      scenesCount: chapter?.scenes.length ?? 0,
      interactionsCount: chapter?.interactions.length ?? 0,
      connectionsCount: chapter?.connections.length ?? 0,
    },
    globalVariablesCount: variables.importantInfo.length + variables.props.length,
  };
}

/**
 * Runs a request to the agent if the window is signed in, since the agent costs credits. A connector key isn't enough:
 * it signs in only the main process.
 */
function whenSignedIn(work: () => unknown): unknown {
  // `work` is a function so that nothing reaches the agent before this check. Signed out, the
  // client gets the payload as an ordinary result, not as an error.
  if (getCurrentAuthUser()) return work();
  return paidFeaturePayload('agent.chat', 'AI 智能体需要登录 Studio 账号（按积分计费）；本地创作工具不受影响。');
}

export const runAgentTask = (request: AgentTaskRequest) =>
  whenSignedIn(() => agentBridgeDispatcher.dispatchTask(request));

export const chatWithAgent = (request: AgentChatRequest) => whenSignedIn(() => agentBridgeDispatcher.chat(request));

export const steerAgent = (taskId: string, instruction: string) =>
  whenSignedIn(() => ({ success: agentBridgeDispatcher.steer(taskId, instruction) }));

export const readTranscript = (sessionId?: string) => ({
  messages: agentBridgeDispatcher.getSessionTranscript(sessionId),
});
