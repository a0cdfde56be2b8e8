/*
 * Lets the author choose whether write operations that outside agents run on extensions ask for
 * confirmation each time or run directly. The saved setting provides the first value, and a choice
 * goes to both the setting and the component's state.
 */
import { useState } from 'react';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import {
  type ExtensionMutationTrust,
  getExtensionMutationTrust,
  setExtensionMutationTrust,
} from '#studio/extensibility/mutationTrust.ts';
import { useLanguage } from '#studio/i18n/language.tsx';

const HELP = `外部 Agent 的扩展写操作（compile / configureRuntime 等）默认逐次弹窗确认。
完全授权后不再弹窗直接执行；切回「每次确认」立即恢复弹窗并撤销授权。`;

export function ExtensionMutationTrustRow() {
  const { t } = useLanguage();
  // Passed as a function, so React reads the setting only on mount; a change made elsewhere later
  // doesn't show in this row.
  const [trust, setTrust] = useState(getExtensionMutationTrust);
  const choose = (chosen: ExtensionMutationTrust) => {
    // Goes first, so that if it throws, the control keeps showing the old choice.
    setExtensionMutationTrust(chosen);
    setTrust(chosen);
  };
  const title = t('settings.mcp.trust_title', '外部智能体 · 扩展操作授权');
  const options = [
    { value: 'confirm', label: t('settings.mcp.trust_confirm', '每次确认') },
    { value: 'trusted', label: t('settings.mcp.trust_trusted', '完全授权') },
  ] as const;
  return (
    <SettingsRow
      title={
        <span className="flex items-center gap-2">
          {title}
          <InspectorHelpPopover
            label={t('settings.mcp.trust_help_label', '扩展操作授权说明')}
            text={t('settings.mcp.trust_desc', HELP)}
          />
        </span>
      }
      control={
        <div role="group" aria-label={title}>
          <SegmentedControl options={options} value={trust} onChange={choose} />
        </div>
      }
    />
  );
}
