/*
 * Shows a button that opens the MCP settings dialog, with a dot for whether the bridge is active.
 * The state is asked for on mount and again when the project or the user changes. Without the
 * desktop bridge nothing is asked, so the dot stays inactive.
 */
import clsx from 'clsx';
import { Plug } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { McpBridgeInfo } from '#studio/platform/desktopBridge.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';

/** Opens the settings for outside AI clients, and shows whether they can reach the studio. */
export function McpButton({ projectRoot }: { projectRoot: string | null }) {
  const { t } = useLanguage();
  const { user } = useAuth();
  const [info, setInfo] = useState<McpBridgeInfo | null>(null);
  useEffect(() => {
    let isShown = true;
    // Drops an answer that comes after the cleanup, so a slow one for the previous project or user
    // can't replace a newer one. An empty answer is ignored too.
    const take = (answer: McpBridgeInfo) => {
      if (isShown && answer) setInfo(answer);
    };
    // When the main process doesn't answer, the last state stays.
    globalThis.vantoroDesktop?.mcp.getBridgeInfo().then(take, () => undefined);
    return () => void (isShown = false);
  }, [projectRoot, user]);

  // Being signed out takes precedence over an active bridge in the tooltip. The dot follows the
  // bridge alone, so it can be active for a signed-out user.
  let title = t('settings.mcp_config.menu_item', '外部智能体 (MCP) 协同配置');
  if (!user) title = t('topbar.mcp.signed_out', '外部智能体 (MCP)：本地创作免费，付费 AI 能力需登录');
  else if (info?.active)
    title = t('topbar.mcp.ready', '外部智能体 (MCP) 协同已就绪 (127.0.0.1:{port})', { port: info.port });
  return (
    <StudioButton
      variant="ghost"
      size="compact"
      title={title}
      onClick={() => dialogRegistry.open('builtin.dialog.mcpConfig')}
    >
      <Plug />
      MCP
      <i className={clsx('mcp-dot', info?.active && 'is-active')} />
    </StudioButton>
  );
}
