/*
 * Shows how outside AI clients connect to the studio, either as a dialog or as a section of the
 * settings. Both forms combine the same two parts: access rows for keys and extension permission,
 * and a connection view with the bridge status and one setup tab at a time. The connection view
 * fetches the bridge info once and passes it to the chosen tab, together with a key from the
 * `revealedKey` signal, so the tab can build its configuration from both.
 */
import clsx from 'clsx';
import { Briefcase, Plug, Puzzle, ShieldCheck, Terminal, Zap } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { SettingsGroup } from '#studio/components/settings-frame/SettingsRows.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import type { McpBridgeInfo } from '#studio/platform/desktopBridge.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { ExtensionMutationTrustRow } from './ExtensionMutationTrustRow.tsx';
import { McpKeyRow } from './McpKeyRow.tsx';
import { McpQwenWorkTab, McpUnifiedCommandsTab, McpUniversalTab, McpWorkbuddyTab } from './tabs.tsx';
import { revealedKey } from './useConnectorKeys.ts';

const titleOf = (t: TranslateFn) => t('settings.mcp_config.title', '外部智能体 MCP 连接与协同');

/**
 * Built on each render, so the labels follow the language. `Tab` is a component, not an element,
 * so that `Connection` can give the chosen one its props.
 */
const mcpConfigTabs = (t: TranslateFn) => [
  {
    value: 'workbuddy',
    label: t('settings.mcp_config.tab_workbuddy', 'WorkBuddy 连接器'),
    icon: <Puzzle size={12} />,
    Tab: McpWorkbuddyTab,
  },
  {
    value: 'qwenwork',
    label: t('settings.mcp_config.tab_qwenwork', '千问办公'),
    icon: <Briefcase size={12} />,
    Tab: McpQwenWorkTab,
  },
  {
    value: 'universal',
    label: t('settings.mcp_config.tab_universal', '统一接入 (Universal Setup)'),
    icon: <Zap size={12} />,
    Tab: McpUniversalTab,
  },
  {
    value: 'unified',
    label: t('settings.mcp_config.tab_unified', '统一指令协议 (Unified Commands)'),
    icon: <Terminal size={12} />,
    Tab: McpUnifiedCommandsTab,
  },
];

/** Where the author connects outside AI clients to the studio. */
export function McpConfigDialog({ onCancel }: { onCancel: () => void }) {
  const { t } = useLanguage();
  return (
    <DialogWindow title={titleOf(t)} icon={<Plug size={14} />} width={640} height="min(760px, 88vh)" onClose={onCancel}>
      <Connection>
        <div>
          <AccessRows />
        </div>
      </Connection>
    </DialogWindow>
  );
}

/** The dialog's content as a section of the settings. */
export function McpSettingsPanel() {
  const { t } = useLanguage();
  const { projectRoot } = useOpenWork();
  // `AccessRows` stands outside the condition, so keys can be managed with no work open. The
  // dialog instead puts it inside `Connection`, below the status.
  return (
    <>
      <AccessRows />
      {projectRoot ? (
        <section className="rounded-lg border border-line p-4">
          <h3 className="mb-3 flex items-center gap-2 text-base font-medium">
            <span className="grid size-6 place-items-center rounded-md bg-accent-soft text-accent">
              <Plug size={14} />
            </span>
            {titleOf(t)}
          </h3>
          <Connection />
        </section>
      ) : (
        <p className="text-muted">{t('settings.mcp.no_project', '当前没有打开的作品，打开作品后可配置 MCP 协同。')}</p>
      )}
    </>
  );
}

function AccessRows() {
  return (
    <SettingsGroup>
      <McpKeyRow />
      <ExtensionMutationTrustRow />
    </SettingsGroup>
  );
}

function Connection({ children }: { children?: ReactNode }) {
  const { t } = useLanguage();
  const info = useBridgeInfo();
  // Undefined unless a key is being revealed. Reading it through the store hook renders the tab
  // anew when the key appears or is hidden.
  const connectorKey = useSignalStore(revealedKey)?.key;
  const [tabId, setTabId] = useState('workbuddy');
  const tabs = mcpConfigTabs(t);
  // The `!` holds because `tabId` starts as 'workbuddy' and then takes only values from `tabs`.
  // Renaming that tab's value means changing the initial state too.
  const { Tab } = tabs.find(({ value }) => value === tabId)!;
  return (
    <div className="flex flex-col gap-3">
      <BridgeStatus info={info} />
      {children}
      <SegmentedControl className="*:flex-auto" options={tabs} value={tabId} onChange={setTabId} />
      <Tab info={info} connectorKey={connectorKey} />
    </div>
  );
}

/** Null until the main process has answered, and in a plain browser. */
function useBridgeInfo(): McpBridgeInfo | null {
  const [info, setInfo] = useState<McpBridgeInfo | null>(null);
  // Without the desktop bridge the optional chain stops before `then`, and `info` stays null. The
  // info is fetched once per mount, so a later start or stop of the bridge shows only after the
  // view is opened again.
  useEffect(() => {
    // If this fails, the status says that no bridge runs.
    globalThis.vantoroDesktop?.mcp.getBridgeInfo().then(setInfo, () => setInfo(null));
  }, []);
  return info;
}

const BRIDGE_HELP = `Studio 打开时，外部 Agent 对作品的修改会进入 Undo 撤销栈。
动态 Token 由本机 Studio 每次启动重新签发，只在 127.0.0.1 生效，不经过网络。`;

function BridgeStatus({ info }: { info: McpBridgeInfo | null }) {
  const { t } = useLanguage();
  const state = info?.active
    ? t('settings.mcp_config.bridge_running', '本地实时 Bridge 运行中')
    : t('settings.mcp_config.bridge_stopped', 'Bridge 未运行');
  // `Boolean` matters for a port of 0: React would print a bare 0 from `&&`, but renders nothing
  // for false.
  return (
    <div className="flex items-center gap-2">
      <i className={clsx('size-2 rounded-full', info?.active ? 'bg-ok shadow-[0_0_6px] shadow-ok' : 'bg-faint')} />
      <span className="font-medium">{state}</span>
      {Boolean(info?.port) && <span className="font-mono text-xs text-muted">(127.0.0.1:{info?.port})</span>}
      <InspectorHelpPopover
        label={t('settings.mcp_config.bridge_help_label', 'Bridge 运行说明')}
        text={t('settings.mcp_config.bridge_help', BRIDGE_HELP)}
      />
      <span className="ml-auto flex items-center gap-1 text-muted">
        <ShieldCheck size={14} />
        {t('settings.mcp_config.token_active', '动态 Token 鉴权已激活')}
      </span>
    </div>
  );
}
