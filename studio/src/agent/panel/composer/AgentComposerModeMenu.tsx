import { ChevronDown, MessageCircle, ShieldCheck, ShieldQuestionMark } from 'lucide-react';
import { memo } from 'react';
import { DropdownMenu } from '#studio/components/dropdown/index.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import type { AgentSettings, SettingsProps } from '../settings.ts';

const AGENT_RUN_CHOICES = {
  chat: {
    label: '聊天',
    description: '只读咨询。不改作品，也不会调用创作工具。',
    tooltip: '聊天：只读，不改作品',
    placeholder: '向 AI 咨询剧情构思…',
    icon: <MessageCircle />,
    settings: { agentMode: 'chat' },
  },
  auto: {
    label: '帮我批准',
    description: '可改当前工程的蓝图和 extensions-dev。只在检测到可能不安全的操作时询问。',
    tooltip: '帮我批准：工作区写入自动执行，可能不安全时再问',
    placeholder: '描述你想改的蓝图或源码…',
    icon: <ShieldCheck />,
    settings: { agentMode: 'agent', approvalsReviewer: 'auto-review' },
  },
  ask: {
    label: '请求批准',
    description: '可改当前工程的蓝图和 extensions-dev。写入、删除、运行命令都会先问你。',
    tooltip: '请求批准：改动前先由你确认',
    placeholder: '描述改动，执行前会先问你…',
    icon: <ShieldQuestionMark />,
    settings: { agentMode: 'agent', approvalsReviewer: 'user' },
  },
} as const;

type RunChoice = keyof typeof AGENT_RUN_CHOICES;

export function runChoiceOf({ agentMode, approvalsReviewer }: AgentSettings): (typeof AGENT_RUN_CHOICES)[RunChoice] {
  if (agentMode === 'chat') return AGENT_RUN_CHOICES.chat;
  return approvalsReviewer === 'user' ? AGENT_RUN_CHOICES.ask : AGENT_RUN_CHOICES.auto;
}

export const AgentComposerModeMenu = memo(function AgentComposerModeMenu(props: SettingsProps & { disabled: boolean }) {
  const current = runChoiceOf(props.settings);
  const choices = Object.entries(AGENT_RUN_CHOICES).map(([id, choice]) => ({
    id,
    checked: choice === current,
    label: (
      <span className="agent-choice">
        <span className="agent-line">
          {choice.icon} {choice.label}
        </span>
        <small>{choice.description}</small>
      </span>
    ),
  }));
  return (
    <DropdownMenu
      trigger={
        <StudioButton variant="ghost" size="compact" title={current.tooltip} disabled={props.disabled}>
          {current.icon} {current.label} <ChevronDown className="agent-chevron" />
        </StudioButton>
      }
      side="top"
      align="end"
      sideOffset={8}
      minWidth={256}
      ariaLabel="权限与运行模式"
      contentClassName="agent-popup"
      items={[{ id: 'heading', header: true, label: '权限与运行模式' }, ...choices]}
      onPick={(id) => props.onChangeSettings(AGENT_RUN_CHOICES[id as RunChoice].settings)}
    />
  );
});
