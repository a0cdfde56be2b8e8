/*
 * Draws the choices for thinking, its effort and the context size. It keeps no state: the values
 * come from `settings`, and each control reports a change as an object with just its own field. A
 * single reason text locks all the controls and replaces the hint above them.
 */
import { Info } from 'lucide-react';
import { useAuth } from '#studio/auth/session/context.ts';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import type { SettingsProps } from '../settings.ts';
import type { AgentModel } from './useModels.ts';

/**
 * Each value is also part of two translation keys, such as `agent.thinking.low` and
 * `agent.thinking.low_tip`, so a new effort needs both texts.
 */
const EFFORTS = ['low', 'medium', 'high'] as const;

/** Tells why thinking can't be set; empty when it can. */
function thinkingUnavailableReason({ supportsThinking, displayName }: AgentModel, isLoggedOut: boolean): string {
  // Checked first, so a logged-out author is told to log in whatever the model supports.
  if (isLoggedOut) return translate('agent.thinking.login', '登录后可配置深度思考');
  // Only an explicit `false` locks the settings. A model that doesn't say whether it supports
  // thinking can still be set.
  if (supportsThinking !== false) return '';
  const name = displayName || translate('agent.thinking.this_model', '当前模型');
  return translate('agent.thinking.unsupported', '{name} 未确认支持深度思考', { name });
}

export function AgentThinkingSettings({ model, settings, onChangeSettings }: SettingsProps & { model: AgentModel }) {
  const { t } = useLanguage();
  const reason = thinkingUnavailableReason(model, !useAuth().user);
  // The effort has one more condition: it is also disabled while thinking is off, though its
  // chosen value stays visible.
  const isLocked = reason !== '';
  return (
    <div className="agent-form">
      <small className="agent-line">
        <Info />
        {reason || t('agent.thinking.hint', '深度思考更准，但更慢、更耗积分。')}
      </small>
      <h4>{t('agent.thinking.deep', '深度思考')}</h4>
      <SegmentedControl
        options={[
          { value: false, label: t('agent.thinking.off', '关') },
          { value: true, label: t('agent.thinking.on', '开') },
        ]}
        value={settings.enableThinking}
        disabled={isLocked}
        onChange={(enableThinking) => onChangeSettings({ enableThinking })}
      />
      <h4>{t('agent.thinking.effort', '思考强度')}</h4>
      <SegmentedControl
        options={EFFORTS.map((value) => ({
          value,
          label: t(`agent.thinking.${value}`),
          description: t(`agent.thinking.${value}_tip`),
        }))}
        value={settings.thinkingEffort}
        disabled={isLocked || !settings.enableThinking}
        onChange={(thinkingEffort) => onChangeSettings({ thinkingEffort })}
      />
      <h4>{t('agent.thinking.context', '上下文深度')}</h4>
      <SegmentedControl
        options={[
          { value: '200k' as const, label: '200K', description: t('agent.thinking.medium_tip', '默认') },
          { value: '1m' as const, label: '1M', description: t('agent.thinking.context_long', '长剧本') },
        ]}
        value={settings.contextSize}
        disabled={isLocked}
        onChange={(contextSize) => onChangeSettings({ contextSize })}
      />
    </div>
  );
}
