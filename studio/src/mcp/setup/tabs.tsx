/** The tabs that show how outside clients are connected, and which commands they take. */
import { Briefcase, Info, Puzzle, Zap } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import type { McpBridgeInfo } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { CopyButton } from './CopyButton.tsx';
import { MCP_SYSTEM_INSTRUCTION } from './instruction.ts';
import { buildWorkbuddyBundle, connectorSteps, createMcpConfigJson, qwenWorkSteps, unifiedCommands } from './texts.ts';

/**
 * Given to whichever tab is chosen. `info` is null until the bridge answers, and the tabs still
 * render then.
 */
export interface McpTabProps {
  info: McpBridgeInfo | null;
  /** A key that the author has just made and that is still shown. */
  connectorKey?: string;
}

/**
 * Offers the configuration in two forms: the main button copies a bundle built around the JSON,
 * the smaller one the bare JSON. Both come from the same `json` as the block on screen, so the
 * three can't drift apart.
 */
export function McpWorkbuddyTab({ info, connectorKey }: McpTabProps) {
  const { t } = useLanguage();
  // Unlike the two tabs below, this one asks for `namesTransport`; they take the default form.
  const json = createMcpConfigJson(info, connectorKey, { namesTransport: true });
  return (
    <>
      <HeaderCard
        icon={<Puzzle size={18} />}
        title={t('settings.mcp_config.workbuddy_title', 'WorkBuddy 连接器一键接入')}
        line={t('settings.mcp_config.workbuddy_line', '一次复制，粘贴给 WorkBuddy 即可安装并下发任务')}
      >
        <CopyButton
          variant="primary"
          text={buildWorkbuddyBundle(json)}
          notice={t('settings.mcp_config.workbuddy_copied', '接入包已复制，去 WorkBuddy 粘贴发送即可')}
        >
          {t('settings.mcp_config.workbuddy_copy', '复制接入包')}
        </CopyButton>
      </HeaderCard>
      <Steps steps={connectorSteps(t)} />
      <ConfigBlock
        label={t('settings.mcp_config.workbuddy_json', 'WorkBuddy 自定义连接器配置（MCP stdio）：')}
        json={json}
      >
        <CopyButton
          size="compact"
          text={json}
          notice={t('settings.mcp_config.workbuddy_json_copied', 'WorkBuddy 连接器配置已复制')}
        >
          {t('settings.mcp_config.workbuddy_json_copy', '仅复制连接器配置')}
        </CopyButton>
      </ConfigBlock>
    </>
  );
}

/**
 * The button copies exactly the JSON shown in the block below, with no surrounding text, since the
 * client's dialog takes pasted JSON.
 */
export function McpQwenWorkTab({ info, connectorKey }: McpTabProps) {
  const { t } = useLanguage();
  // Computed on each render, so the JSON follows a key that appears or is hidden while the tab is
  // open.
  const json = createMcpConfigJson(info, connectorKey);
  return (
    <>
      <HeaderCard
        icon={<Briefcase size={18} />}
        title={t('settings.mcp_config.qwenwork_title', '千问办公本地创作接入')}
        line={t('settings.mcp_config.qwenwork_line', '复制配置，粘贴到千问办公「粘贴 JSON 配置」弹窗即可连接')}
      >
        <CopyButton
          variant="primary"
          text={json}
          notice={t('settings.mcp_config.qwenwork_copied', '配置已复制，去千问办公粘贴导入即可')}
        >
          {t('settings.mcp_config.qwenwork_copy', '复制接入配置')}
        </CopyButton>
      </HeaderCard>
      <Note>
        {t(
          'settings.mcp_config.qwenwork_note',
          '平台安全策略要求本地 MCP 服务器由你亲手粘贴确认，AI 无法自动添加；粘贴保存后即连接成功。',
        )}
      </Note>
      <Steps steps={qwenWorkSteps(t)} />
      <ConfigBlock label={t('settings.mcp_config.qwenwork_json', '千问办公 MCP 配置（stdio）：')} json={json} />
    </>
  );
}

/**
 * Offers two ways: writing the configuration into the open work through the desktop bridge, or
 * copying the JSON by hand. Only the first needs an open work; copying stays possible without one.
 */
export function McpUniversalTab({ info, connectorKey }: McpTabProps) {
  const { t } = useLanguage();
  const json = createMcpConfigJson(info, connectorKey);
  const { projectRoot } = useOpenWork();
  const [isWriting, setWriting] = useState(false);
  const write = () => {
    // Set before the call, so the button is disabled while writing and a second click can't start
    // another write.
    setWriting(true);
    // `finally` frees the button after success and failure alike. With no work open the button is
    // disabled, so the fallback for a null root doesn't reach the bridge from here.
    void handleWriteProjectConfig(projectRoot ?? '', t).finally(() => setWriting(false));
  };
  return (
    <>
      <HeaderCard
        title={t('settings.mcp_config.universal_title', '一键接入外部智能体')}
        line={t(
          'settings.mcp_config.universal_line',
          '自动写入当前作品的 MCP 配置，支持 MCP 的智能体客户端打开该作品即可连接',
        )}
      >
        <StudioButton variant="primary" disabled={isWriting || !projectRoot} onClick={write}>
          <Zap />
          {isWriting
            ? t('settings.mcp_config.writing', '正在写入配置…')
            : t('settings.mcp_config.write', '一键配置到当前作品')}
        </StudioButton>
        <CopyButton text={json} notice={t('settings.mcp_config.universal_copied', '通用 MCP 配置已复制')}>
          {t('settings.mcp_config.universal_copy', '复制代码')}
        </CopyButton>
      </HeaderCard>
      <ConfigBlock
        label={t('settings.mcp_config.universal_json', '通用 MCP 配置代码（适用于支持 MCP 的智能体客户端）：')}
        json={json}
      />
      <Note>
        {t(
          'settings.mcp_config.universal_note',
          '其他智能体客户端（WorkBuddy 连接器 / Cursor / Claude Desktop 等）可将上方 JSON 粘贴到其 MCP 配置的 mcpServers 节点。',
        )}
      </Note>
    </>
  );
}

/**
 * Asks the desktop app to write the configuration and reports the outcome as notices. The JSON on
 * screen and the revealed key play no part in it: the bridge call gets only the project's root.
 */
async function handleWriteProjectConfig(projectRoot: string, t: TranslateFn): Promise<void> {
  const mcp = globalThis.vantoroDesktop?.mcp;
  // In a plain browser there is no bridge, so the notice points to copying by hand.
  if (!mcp) {
    const message = t(
      'settings.mcp_config.write_unavailable',
      '当前环境未检测到桌面端桥接服务，请使用右侧【复制代码】手动配置',
    );
    return void notify('error', message);
  }
  try {
    // A refused write comes back with a false `success`, while a broken call throws; both end in
    // an error notice.
    const { success, error, warning } = await mcp.writeProjectConfig(projectRoot);
    const written = t(
      'settings.mcp_config.written',
      '已写入当前作品的 MCP 配置，用支持 MCP 的智能体客户端打开该作品即可连接',
    );
    if (success) notify('success', written);
    else notify('error', error || t('settings.mcp_config.write_refused', '写入失败，请检查文件权限'));
    // Independent of `success`: a write that succeeds with a warning shows two notices.
    if (warning) notify('warning', warning);
  } catch (error) {
    // `||` rather than `??`, so an empty error text also gives way to the general message.
    notify('error', errorText(error) || t('settings.mcp_config.write_failed', '写入配置异常'));
  }
}

/**
 * Uses neither the bridge info nor the key, since its texts don't depend on the connection.
 * `Connection` still passes both, which a component without parameters ignores.
 */
export function McpUnifiedCommandsTab() {
  const { t } = useLanguage();
  // Each command is also the React key of its card, so commands have to be unique. The button on a
  // card copies the full example, not just the command.
  return (
    <>
      <HeaderCard
        title={t('settings.mcp_config.unified_title', '外部 Agent 统一系统规则')}
        line={t(
          'settings.mcp_config.unified_line',
          '粘贴到智能体的规则或系统提示词设置中，约束模型按标准指令与工具行动。',
        )}
      >
        <CopyButton
          text={MCP_SYSTEM_INSTRUCTION}
          notice={t('settings.mcp_config.unified_copied', '已复制统一系统规则代码')}
        >
          {t('settings.mcp_config.unified_copy', '复制系统规则')}
        </CopyButton>
      </HeaderCard>
      <h4 className="font-medium">
        {t('settings.mcp_config.unified_commands', '三大统一交互指令（直接在外部模型输入框中输入）：')}
      </h4>
      {unifiedCommands(t).map(({ command, name, description, example }) => (
        <article key={command} className="flex flex-col gap-1 rounded-md border border-line px-3 py-2">
          <div className="flex items-center justify-between gap-2">
            <span>
              <code className="font-mono text-accent">{command}</code> · {name}
            </span>
            <CopyButton
              variant="ghost"
              size="compact"
              text={example}
              notice={t('settings.mcp_config.example_copied', '已复制: {example}', { example })}
            >
              {t('settings.mcp_config.example_copy', '复制范例')}
            </CopyButton>
          </div>
          <p className="text-muted">{description}</p>
          <p className="text-xs text-muted">
            {t('settings.mcp_config.example', '范例：')}
            <code className="font-mono select-text">{example}</code>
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
  // The text column takes the remaining width and may shrink through `min-w-0`, while the buttons
  // keep their size. Without an icon, no gap is left for it.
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

/**
 * The step text is the React key, so two steps with the same wording would clash. The array order
 * gives the numbers, with index 0 shown as 1.
 */
function Steps({ steps }: { steps: string[] }) {
  const { t } = useLanguage();
  return (
    <div>
      <h4 className="mb-2 font-medium">{t('settings.mcp_config.steps', '接入步骤')}</h4>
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
  // `mr-auto` on the badge pushes any buttons to the right edge. `pre` keeps the line breaks of
  // the JSON, and long lines scroll instead of wrapping.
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
