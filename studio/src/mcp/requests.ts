/** The page's end of the bridge for outside AI clients. The code that answers loads with the first request. */
import { useEffect } from 'react';
import type { McpCall } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { workKeyAt } from '#studio/state/document/workKeys.ts';
import { openDocument, useOpenWork, useWork } from '#studio/state/document/openWork.ts';
import type * as answers from './answers.ts';

/** Replies with the result of `work` or with its error. */
export async function replyTo(callId: string, work: () => unknown): Promise<void> {
  const mcp = globalThis.vantoroDesktop?.mcp;
  try {
    mcp?.sendMcpResponse(callId, true, await work());
  } catch (error) {
    mcp?.sendMcpResponse(
      callId,
      false,
      undefined,
      errorText(error),
      (error as { errorCode?: string } | null)?.errorCode,
    );
  }
}

/** Tells the bridge which work this window shows. */
export async function reportOpenWork(): Promise<{ projectRoot: string | null; title: string | null }> {
  const { projectRoot, current } = openDocument.work;
  const title = current?.main.meta.title ?? null;
  await globalThis.vantoroDesktop?.mcp.setActiveProject(projectRoot, title, projectRoot && workKeyAt(projectRoot));
  return { projectRoot, title };
}

function setupMcpRendererBridge(): (() => void) | undefined {
  const mcp = globalThis.vantoroDesktop?.mcp;
  if (!mcp) return undefined;
  const by =
    <Request extends McpCall>(answer: (from: typeof answers, request: Request) => unknown) =>
    (request: Request) =>
      replyTo(request.callId, async () => answer(await import('./answers.ts'), request));
  const listening = [
    mcp.onCallApi((request) => {
      // The open work is read before the operations load, since another one may be open by then.
      const { work } = openDocument;
      return by((from) => from.callApi(work, request))(request);
    }),
    mcp.onGetTools(by((from) => from.listTools())),
    mcp.onProjectState(by((from) => from.describeProject(openDocument.work))),
    mcp.onAgentTask(by((from, request) => from.runAgentTask(request))),
    mcp.onAgentChat(by((from, request) => from.chatWithAgent(request))),
    mcp.onAgentSteer(by((from, { taskId, instruction }) => from.steerAgent(taskId, instruction))),
    mcp.onAgentTranscript(by((from, { sessionId }) => from.readTranscript(sessionId))),
  ];
  return () => listening.forEach((stop) => stop());
}

/** Connects the window with the bridge. Used once in each window, on the start page too. */
export function useMcpBridgeEffect(): void {
  const { projectRoot } = useOpenWork();
  const title = useWork(({ main }) => main.meta.title);
  useEffect(() => setupMcpRendererBridge(), []);
  useEffect(() => {
    reportOpenWork().catch((error: unknown) => console.warn('[mcpBridge] 未能上报当前作品:', error));
  }, [projectRoot, title]);
}
