/*
 * Offers the ways the agent can run as one menu, although the settings store them in two fields.
 * `runChoiceOf` reads the current choice from the settings, and picking an entry hands that
 * entry's settings to `onChangeSettings`; the menu keeps no state of its own.
 */
import { ChevronDown, MessageCircle, ShieldCheck, ShieldQuestionMark } from 'lucide-react';
import { memo } from 'react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { AgentSettings, SettingsProps } from '../settings.ts';

/** The choices of the menu. Their texts are in the dictionaries, under "agent.mode". */
const AGENT_RUN_CHOICES = {
  chat: {
    icon: <MessageCircle />,
    settings: { agentMode: 'chat' },
  },
  auto: {
    icon: <ShieldCheck />,
    settings: { agentMode: 'agent', approvalsReviewer: 'auto-review' },
  },
  ask: {
    icon: <ShieldQuestionMark />,
    settings: { agentMode: 'agent', approvalsReviewer: 'user' },
  },
} as const;

/**
 * Follows the keys of the table, so a new entry there becomes a valid choice by itself.
 */
type RunChoice = keyof typeof AGENT_RUN_CHOICES;

/**
 * Chat mode wins whatever the reviewer is, as in { agentMode: 'chat', approvalsReviewer: 'user' },
 * which gives 'chat'. In agent mode any reviewer other than 'user' gives 'auto'.
 */
export function runChoiceOf({ agentMode, approvalsReviewer }: AgentSettings): RunChoice {
  if (agentMode === 'chat') return 'chat';
  return approvalsReviewer === 'user' ? 'ask' : 'auto';
}

export const AgentComposerModeMenu = memo(function AgentComposerModeMenu(props: SettingsProps & { disabled: boolean }) {
  const { t } = useLanguage();
  const current = runChoiceOf(props.settings);
  const heading = t('agent.mode.menu', '权限与运行模式');
  // The menu keeps the order of the table. Text keys are built from the id, so a new choice needs
  // a label, a description and a tooltip, and also the placeholder that the composer looks up.
  const choices = Object.entries(AGENT_RUN_CHOICES).map(([id, choice]) => ({
    id,
    checked: id === current,
    label: (
      <span className="agent-choice">
        <span className="agent-line">
          {choice.icon} {t(`agent.mode.${id}.label`)}
        </span>
        <small>{t(`agent.mode.${id}.description`)}</small>
      </span>
    ),
  }));
  // The heading is an item too, but its id is no key of the table. The cast in `onPick` therefore
  // relies on `header: true` keeping it from being picked.
  return (
    <DropdownMenu
      trigger={
        <StudioButton
          variant="ghost"
          size="compact"
          title={t(`agent.mode.${current}.tooltip`)}
          disabled={props.disabled}
        >
          {AGENT_RUN_CHOICES[current].icon} {t(`agent.mode.${current}.label`)} <ChevronDown className="agent-chevron" />
        </StudioButton>
      }
      side="top"
      align="end"
      sideOffset={8}
      minWidth={256}
      ariaLabel={heading}
      contentClassName="agent-popup"
      items={[{ id: 'heading', header: true, label: heading }, ...choices]}
      onPick={(id) => props.onChangeSettings(AGENT_RUN_CHOICES[id as RunChoice].settings)}
    />
  );
});
