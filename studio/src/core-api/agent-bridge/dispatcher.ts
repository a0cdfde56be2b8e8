/** Passes requests to the agent that don't come from its panel: those of outside clients, and reports of long jobs. */
import type { AgentChatRequest, AgentSender, AgentTaskRequest } from '#studio/platform/desktopBridge.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';

export type AgentTurnStatus = 'success' | 'interrupted' | 'error';

export interface AgentTaskResult {
  taskId: string;
  status: AgentTurnStatus;
  output: string;
  creditsCost?: number;
}

export interface AgentChatResult {
  sessionId: string;
  status: AgentTurnStatus;
  reply: string;
}

/** The mounted agent panel, which runs each request as an ordinary task. */
export interface AgentBridgeHost {
  dispatchTask: (request: AgentTaskRequest) => Promise<AgentTaskResult>;
  chat: (request: AgentChatRequest) => Promise<AgentChatResult>;
  /** False when no task takes the instruction. */
  steer: (taskId: string, instruction: string) => boolean;
  /** False when the agent can't take the report now. */
  report: (report: AgentReport) => Promise<boolean>;
}

/** Tells the agent how a long job has ended. */
export interface AgentReport {
  text: string;
  sender: AgentSender;
  /** The conversation that asked for the job, or the id of an outside client. */
  sessionId?: string;
}

export interface BridgeMessage {
  role: string;
  text: string;
  sender?: AgentSender;
  taskId?: string;
  status?: AgentTurnStatus;
}

/** The work's conversations, available also while the panel is closed. */
export interface AgentConversations {
  getActiveSessionId: () => string;
  getSessionMessages: (sessionId: string) => readonly BridgeMessage[];
  appendMessages: (sessionId: string, messages: BridgeMessage[]) => void;
  /** Adds a report to a conversation, without starting a task to answer it. The work may be closed. */
  leaveReport: (projectRoot: string, report: AgentReport) => Promise<void>;
}

const DEFAULT_SENDER: AgentSender = { type: 'external_agent', name: 'MCP External Agent' };
const NO_PANEL = '当前 Studio 内部 Agent 面板未就绪';

export class AgentBridgeDispatcher {
  #host: AgentBridgeHost | null = null;
  #conversations: AgentConversations | null = null;

  /** Gives a function that unregisters the host, unless another one has replaced it. */
  registerHost(host: AgentBridgeHost): () => void {
    this.#host = host;
    return () => {
      if (this.#host === host) this.#host = null;
    };
  }

  setConversations(conversations: AgentConversations): void {
    this.#conversations = conversations;
  }

  /** Runs a task in the panel. If that is closed, only adds the request and an error to the conversation. */
  async dispatchTask(request: AgentTaskRequest): Promise<AgentTaskResult> {
    if (this.#host) return this.#host.dispatchTask(request);
    const { prompt, sender = DEFAULT_SENDER } = request;
    const taskId = `task_headless_${Date.now()}`;
    const sessionId = this.#record(request.sessionId, [
      { role: 'user', text: prompt, sender, taskId },
      { role: 'assistant', text: `${NO_PANEL}，任务已记录至会话队列。`, taskId, status: 'error' },
    ]);
    return { taskId, status: 'error', output: sessionId ? '任务已接收并记录进工程会话历史。' : `${NO_PANEL}。` };
  }

  async chat(request: AgentChatRequest): Promise<AgentChatResult> {
    if (this.#host) return this.#host.chat(request);
    const { message, sender = DEFAULT_SENDER } = request;
    const text =
      '【Studio Agent 自动回复】：已收到外部 Agent 观点，当前面板未处于前台，建议在桌面端展开侧栏进行深度联调。';
    const sessionId = this.#record(request.sessionId, [
      { role: 'user', text: message, sender },
      { role: 'assistant', text },
    ]);
    return { sessionId, status: 'error', reply: sessionId ? '已接收讨论消息并同步至工程会话。' : `${NO_PANEL}。` };
  }

  /** Reports to the conversation that asked for the job, even if the author has switched to another one since. */
  async report(text: string, jobName: string, { projectRoot, caller }: StudioExecutionContext): Promise<void> {
    const sender = { type: 'external_agent', name: jobName };
    const report = { text, sender, sessionId: caller.id };
    const isOpen = projectRoot === (openDocument.work.projectRoot ?? '');
    if (isOpen && (await this.#host?.report(report))) return;
    await this.#conversations?.leaveReport(projectRoot, report);
  }

  steer(taskId: string, instruction: string): boolean {
    return this.#host?.steer(taskId, instruction) ?? false;
  }

  getSessionTranscript(sessionId?: string): BridgeMessage[] {
    const messages = this.#conversations?.getSessionMessages(sessionId || this.#conversations.getActiveSessionId());
    return (messages ?? []).map(({ role, text, sender }) => ({ role, text, sender }));
  }

  /** Adds messages to a conversation, by default the active one, and gives its id. */
  #record(named: string | undefined, messages: BridgeMessage[]): string {
    if (!this.#conversations) return '';
    const sessionId = named || this.#conversations.getActiveSessionId();
    this.#conversations.appendMessages(sessionId, messages);
    return sessionId;
  }
}

export const agentBridgeDispatcher = new AgentBridgeDispatcher();
