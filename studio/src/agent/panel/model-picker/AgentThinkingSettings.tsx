import { Info } from 'lucide-react';
import { useAuth } from '#studio/auth/session/index.ts';
import { SegmentedControl } from '#studio/components/inputs/index.ts';
import type { SettingsProps } from '../settings.ts';
import type { AgentModel } from './useModels.ts';

const SWITCH = [
  { value: false, label: '关' },
  { value: true, label: '开' },
];
const EFFORTS = [
  { value: 'low', label: '低', description: '极速响应' },
  { value: 'medium', label: '中', description: '默认' },
  { value: 'high', label: '高', description: '深度推理' },
] as const;
const CONTEXT_SIZES = [
  { value: '200k', label: '200K', description: '默认' },
  { value: '1m', label: '1M', description: '长剧本' },
] as const;

/** A session can end while the settings are open. */
function thinkingUnavailableReason({ supportsThinking, displayName }: AgentModel, isLoggedOut: boolean): string {
  if (isLoggedOut) return '登录后可配置深度思考';
  return supportsThinking === false ? `${displayName || '当前模型'} 未确认支持深度思考` : '';
}

export function AgentThinkingSettings({ model, settings, onChangeSettings }: SettingsProps & { model: AgentModel }) {
  const reason = thinkingUnavailableReason(model, !useAuth().user);
  const isLocked = reason !== '';
  return (
    <div className="agent-form">
      <small className="agent-line">
        <Info />
        {reason || '深度思考更准，但更慢、更耗积分。'}
      </small>
      <h4>深度思考</h4>
      <SegmentedControl
        options={SWITCH}
        value={settings.enableThinking}
        disabled={isLocked}
        onChange={(enableThinking) => onChangeSettings({ enableThinking })}
      />
      <h4>思考强度</h4>
      <SegmentedControl
        options={EFFORTS}
        value={settings.thinkingEffort}
        disabled={isLocked || !settings.enableThinking}
        onChange={(thinkingEffort) => onChangeSettings({ thinkingEffort })}
      />
      <h4>上下文深度</h4>
      <SegmentedControl
        options={CONTEXT_SIZES}
        value={settings.contextSize}
        disabled={isLocked}
        onChange={(contextSize) => onChangeSettings({ contextSize })}
      />
    </div>
  );
}
