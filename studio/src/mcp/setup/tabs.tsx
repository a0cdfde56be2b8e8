/** What each kind of outside client needs in order to connect. */
import { Briefcase, Info, Puzzle, Zap } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import type { McpBridgeInfo } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { CopyButton } from './CopyButton.tsx';
import { MCP_SYSTEM_INSTRUCTION } from './instruction.ts';
import {
  buildWorkbuddyBundle,
  CONNECTOR_STEPS,
  createMcpConfigJson,
  MCP_UNIFIED_COMMANDS,
  QWENWORK_STEPS,
} from './texts.ts';

export interface McpTabProps {
  info: McpBridgeInfo | null;
}

export function McpWorkbuddyTab({ info }: McpTabProps) {
  const json = createMcpConfigJson(info, { namesTransport: true });
  return (
    <>
      <HeaderCard
        icon={<Puzzle size={18} />}
        title="WorkBuddy 连接器一键接入"
        line="一次复制，粘贴给 WorkBuddy 即可安装并下发任务"
      >
        <CopyButton
          variant="primary"
          text={buildWorkbuddyBundle(json)}
          notice="接入包已复制，去 WorkBuddy 粘贴发送即可"
        >
          复制接入包
        </CopyButton>
      </HeaderCard>
      <Steps steps={CONNECTOR_STEPS} />
      <ConfigBlock label="WorkBuddy 自定义连接器配置（MCP stdio）：" json={json}>
        <CopyButton size="compact" text={json} notice="WorkBuddy 连接器配置已复制">
          仅复制连接器配置
        </CopyButton>
      </ConfigBlock>
    </>
  );
}

export function McpQwenWorkTab({ info }: McpTabProps) {
  const json = createMcpConfigJson(info);
  return (
    <>
      <HeaderCard
        icon={<Briefcase size={18} />}
        title="千问办公本地创作接入"
        line="复制配置，粘贴到千问办公「粘贴 JSON 配置」弹窗即可连接"
      >
        <CopyButton variant="primary" text={json} notice="配置已复制，去千问办公粘贴导入即可">
          复制接入配置
        </CopyButton>
      </HeaderCard>
      <Note>平台安全策略要求本地 MCP 服务器由你亲手粘贴确认，AI 无法自动添加；粘贴保存后即连接成功。</Note>
      <Steps steps={QWENWORK_STEPS} />
      <ConfigBlock label="千问办公 MCP 配置（stdio）：" json={json} />
    </>
  );
}

export function McpUniversalTab({ info }: McpTabProps) {
  const json = createMcpConfigJson(info);
  const { projectRoot } = useOpenWork();
  const [isWriting, setWriting] = useState(false);
  const write = () => {
    setWriting(true);
    void handleWriteProjectConfig(projectRoot ?? '').finally(() => setWriting(false));
  };
  return (
    <>
      <HeaderCard
        title="一键接入外部智能体"
        line="自动写入当前作品的 MCP 配置，支持 MCP 的智能体客户端打开该作品即可连接"
      >
        <StudioButton variant="primary" disabled={isWriting || !projectRoot} onClick={write}>
          <Zap />
          {isWriting ? '正在写入配置…' : '一键配置到当前作品'}
        </StudioButton>
        <CopyButton text={json} notice="通用 MCP 配置已复制">
          复制代码
        </CopyButton>
      </HeaderCard>
      <ConfigBlock label="通用 MCP 配置代码（适用于支持 MCP 的智能体客户端）：" json={json} />
      <Note>
        其他智能体客户端（WorkBuddy 连接器 / Cursor / Claude Desktop 等）可将上方 JSON 粘贴到其 MCP 配置的 mcpServers
        节点。
      </Note>
    </>
  );
}

async function handleWriteProjectConfig(projectRoot: string): Promise<void> {
  const mcp = globalThis.vantoroDesktop?.mcp;
  if (!mcp) return void notify('error', '当前环境未检测到桌面端桥接服务，请使用右侧【复制代码】手动配置');
  try {
    const { success, error, warning } = await mcp.writeProjectConfig(projectRoot);
    if (success) notify('success', '已写入当前作品的 MCP 配置，用支持 MCP 的智能体客户端打开该作品即可连接');
    else notify('error', error || '写入失败，请检查文件权限');
    if (warning) notify('warning', warning);
  } catch (error) {
    notify('error', errorText(error) || '写入配置异常');
  }
}

export function McpUnifiedCommandsTab() {
  return (
    <>
      <HeaderCard
        title="外部 Agent 统一系统规则"
        line="粘贴到智能体的规则或系统提示词设置中，约束模型按标准指令与工具行动。"
      >
        <CopyButton text={MCP_SYSTEM_INSTRUCTION} notice="已复制统一系统规则代码">
          复制系统规则
        </CopyButton>
      </HeaderCard>
      <h4 className="font-medium">三大统一交互指令（直接在外部模型输入框中输入）：</h4>
      {MCP_UNIFIED_COMMANDS.map(({ command, name, description, example }) => (
        <article key={command} className="flex flex-col gap-1 rounded-md border border-line px-3 py-2">
          <div className="flex items-center justify-between gap-2">
            <span>
              <code className="font-mono text-accent">{command}</code> · {name}
            </span>
            <CopyButton variant="ghost" size="compact" text={example} notice={`已复制: ${example}`}>
              复制范例
            </CopyButton>
          </div>
          <p className="text-muted">{description}</p>
          <p className="text-xs text-muted">
            范例：<code className="font-mono select-text">{example}</code>
          </p>
        </article>
      ))}
    </>
  );
}

function HeaderCard({
  icon,
  title,
  line,
  children,
}: {
  icon?: ReactNode;
  title: string;
  line: string;
  children: ReactNode;
}) {
  return (
    <div className="flex items-center gap-3 rounded-lg border border-line bg-raised/40 px-4 py-3">
      {icon && <span className="text-accent">{icon}</span>}
      <div className="min-w-0 flex-1">
        <h4 className="text-base font-medium">{title}</h4>
        <p className="text-muted">{line}</p>
      </div>
      <div className="flex flex-none gap-2">{children}</div>
    </div>
  );
}

function Steps({ steps }: { steps: string[] }) {
  return (
    <div>
      <h4 className="mb-2 font-medium">接入步骤</h4>
      <ol className="flex flex-col gap-1">
        {steps.map((step, index) => (
          <li key={step} className="flex items-center gap-2 rounded-md border border-line px-3 py-1.5">
            <span className="grid size-4.5 flex-none place-items-center rounded-full bg-accent-soft text-xs text-accent">
              {index + 1}
            </span>
            {step}
          </li>
        ))}
      </ol>
    </div>
  );
}

function ConfigBlock({ label, json, children }: { label: string; json: string; children?: ReactNode }) {
  return (
    <div>
      <div className="mb-2 flex min-h-control-sm items-center gap-2">
        <span className="font-medium">{label}</span>
        <code className="mr-auto rounded-sm bg-raised px-1.5 font-mono text-xs whitespace-nowrap text-muted">
          node · stdio
        </code>
        {children}
      </div>
      <pre className="overflow-x-auto rounded-md border border-line bg-field p-3 font-mono text-xs select-text">
        {json}
      </pre>
    </div>
  );
}

function Note({ children }: { children: ReactNode }) {
  return (
    <p className="flex gap-2 text-muted">
      <Info size={14} className="mt-0.5 flex-none" />
      {children}
    </p>
  );
}
