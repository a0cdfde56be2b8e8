import clsx from 'clsx';
import { Check, ChevronDown, ChevronLeft, Cpu, RefreshCw, SlidersHorizontal } from 'lucide-react';
import { memo, useState } from 'react';
import { useAuth } from '#studio/auth/session/index.ts';
import { DropdownMenu } from '#studio/components/dropdown/index.ts';
import { SegmentedControl } from '#studio/components/inputs/index.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { imageCapabilityCopy, imageInputOf } from '../../models/imageInput.ts';
import { setLlmSource } from '../../models/localConfig.ts';
import type { SettingsProps } from '../settings.ts';
import { AgentThinkingSettings } from './AgentThinkingSettings.tsx';
import { LocalLlmSettings } from './LocalLlmSettings.tsx';
import { type AgentModel, fetchModels, type Models, pickHostedModel } from './useModels.ts';

const SOURCES = [
  { value: 'cloud', label: '线上' },
  { value: 'local', label: '本地' },
] as const;

type PickerProps = SettingsProps & { models: Models };

export const AgentModelPicker = memo(function AgentModelPicker({
  disabled,
  ...props
}: PickerProps & { disabled: boolean }) {
  const { model, loading } = props.models;
  const pill = (
    <StudioButton
      variant="ghost"
      size="compact"
      className="agent-model"
      title="切换底层智能体模型"
      data-hint-anchor="agent-image-capability"
      disabled={disabled}
    >
      <Cpu />
      <span className="truncate">{model?.displayName ?? (loading ? '加载模型...' : '选择模型')}</span>
      <ChevronDown className="agent-chevron" />
    </StudioButton>
  );
  return (
    <DropdownMenu
      trigger={pill}
      side="top"
      sideOffset={8}
      minWidth={270}
      ariaLabel="选择智能体模型"
      contentClassName="agent-popup"
    >
      {(close) => <AgentModelSourcePopup {...props} close={close} />}
    </DropdownMenu>
  );
});

function AgentModelSourcePopup({ models, close, ...choices }: PickerProps & { close: () => void }) {
  const { user, openLoginModal } = useAuth();
  const [isThinkingView, setThinkingView] = useState(false);
  const [switchError, setSwitchError] = useState('');
  const { list, model, usingLocal, localConfig } = models;

  function pick({ modelKey }: AgentModel, then: () => void) {
    if (!user) {
      close();
      return openLoginModal('登录后可切换线上模型');
    }
    pickHostedModel(modelKey);
    then();
  }

  if (isThinkingView && model && !usingLocal) {
    return (
      <>
        <div className="agent-popup-head">
          <StudioButton variant="ghost" size="compact" title="返回模型列表" onClick={() => setThinkingView(false)}>
            <ChevronLeft /> 思考设置
          </StudioButton>
          <small className="truncate">{model.displayName}</small>
        </div>
        <AgentThinkingSettings {...choices} model={model} />
      </>
    );
  }
  return (
    <>
      <div className="agent-popup-head">
        <strong>{usingLocal ? '本地模型' : `线上模型 (${list.length})`}</strong>
        {!usingLocal && (
          <IconButton label="刷新模型列表" onClick={() => void fetchModels()}>
            <RefreshCw className={clsx(models.loading && 'animate-spin')} />
          </IconButton>
        )}
      </div>
      {isDesktopRuntime() && (
        <div className="agent-form">
          <SegmentedControl
            options={SOURCES}
            value={localConfig.source}
            onChange={(source) => void setLlmSource(source).catch((error: unknown) => setSwitchError(errorText(error)))}
          />
          {switchError && <small className="is-error">{switchError}</small>}
        </div>
      )}
      {usingLocal && <LocalLlmSettings config={localConfig} />}
      {!usingLocal && list.length === 0 && (
        <small className="agent-form">{models.error ? `加载失败: ${models.error}` : '暂无可用的智能体模型'}</small>
      )}
      {!usingLocal && list.length > 0 && !user && <small className="agent-form">点击任意模型可登录后切换</small>}
      {!usingLocal && (
        <ul className="agent-rows">
          {list.map((entry) => (
            <li key={entry.modelKey} className={clsx('agent-row', entry === model && 'is-active')}>
              <button type="button" onClick={() => pick(entry, close)}>
                <ModelFacts model={entry} />
              </button>
              {entry === model && <Check className="text-accent" />}
              <IconButton
                label={`${entry.displayName} 的思考强度`}
                onClick={() => pick(entry, () => setThinkingView(true))}
              >
                <SlidersHorizontal />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

function ModelFacts({ model }: { model: AgentModel }) {
  const { t } = useLanguage();
  const { pricing } = model;
  const imageInput = imageInputOf(model);
  const { label, tooltip } = imageCapabilityCopy(imageInput);
  const tooltipKey = imageInput === 'supported' ? 'limits' : `${imageInput}_detail`;
  return (
    <>
      <span className="agent-line">
        <span className="agent-row-title">{model.displayName}</span>
        {model.isDefault && <span className="agent-tag is-accent">默认</span>}
        {model.tier === 'flagship' && <span className="agent-tag is-warn">旗舰</span>}
      </span>
      <small className="agent-line">
        {model.vendor || 'AI'}
        {model.supportsTools && <span className="agent-tag">工具</span>}
        <span
          className="agent-tag"
          data-image-input={imageInput}
          title={t(`agent.image_capability.${tooltipKey}`, tooltip)}
        >
          {t(`agent.image_capability.${imageInput}`, label)}
        </span>
        {pricing && (
          <span>
            {pricing.inputCreditsPerMillion}/{pricing.outputCreditsPerMillion} 积分/M
          </span>
        )}
      </small>
    </>
  );
}
