/*
 * Shows the current model on a button, and opens a menu to choose another. The menu lists the
 * hosted models; the desktop program can also switch to a local model, whose form then replaces
 * the list. Pressing a model's row picks it and closes the menu, while the sliders button beside
 * it picks it and turns the menu into the thinking settings. Picks, refreshes and changes of
 * source go to functions of other modules, and the values drawn here come in through `models`. The
 * popup itself keeps only which view is shown and the last switching error.
 */
import clsx from 'clsx';
import { Check, ChevronDown, ChevronLeft, Cpu, RefreshCw, SlidersHorizontal } from 'lucide-react';
import { memo, useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { imageCapabilityCopy, imageInputOf } from '../../models/imageInput.ts';
import { localModelName, setLlmSource } from '../../models/localConfig.ts';
import type { SettingsProps } from '../settings.ts';
import { AgentThinkingSettings } from './AgentThinkingSettings.tsx';
import { LocalLlmSettings } from './LocalLlmSettings.tsx';
import { type AgentModel, fetchModels, type Models, pickHostedModel } from './useModels.ts';

type PickerProps = SettingsProps & { models: Models };

export const AgentModelPicker = memo(function AgentModelPicker({
  disabled,
  ...props
}: PickerProps & { disabled: boolean }) {
  const { t } = useLanguage();
  const { model, loading, usingLocal, localConfig } = props.models;
  // Seen only when the hosted source is in use and no model is chosen. A refresh with a model
  // chosen goes on showing that model's name.
  const placeholder = loading ? t('agent.model.loading', '加载模型...') : t('agent.model.choose', '选择模型');
  const pill = (
    <StudioButton
      variant="ghost"
      size="compact"
      className="agent-model"
      title={t('agent.model.switch', '切换底层智能体模型')}
      data-hint-anchor="agent-image-capability"
      disabled={disabled}
    >
      <Cpu />
      <span className="truncate">{usingLocal ? localModelName(localConfig) : (model?.displayName ?? placeholder)}</span>
      <ChevronDown className="agent-chevron" />
    </StudioButton>
  );
  return (
    <DropdownMenu
      trigger={pill}
      side="top"
      sideOffset={8}
      minWidth={270}
      ariaLabel={t('agent.model.menu', '选择智能体模型')}
      contentClassName="agent-popup"
    >
      {(close) => <AgentModelSourcePopup {...props} close={close} />}
    </DropdownMenu>
  );
});

/**
 * `choices` is what remains of the props without `models` and `close`. The popup doesn't read it,
 * but hands it on to `AgentThinkingSettings`.
 */
function AgentModelSourcePopup({ models, close, ...choices }: PickerProps & { close: () => void }) {
  const { t } = useLanguage();
  const { user, openLoginModal } = useAuth();
  const [isThinkingView, setThinkingView] = useState(false);
  // The text of the last failed switch between cloud and local. While it is empty, no error is
  // drawn.
  const [switchError, setSwitchError] = useState('');
  const { list, model, usingLocal, localConfig } = models;

  // Picks a hosted model and then runs `then`, which is `close` for a row and the change to the
  // thinking view for the sliders button. If nobody is logged in, nothing is picked and `then`
  // doesn't run: the menu closes and the login dialog opens instead.
  function pick({ modelKey }: AgentModel, then: () => void) {
    if (!user) {
      close();
      return openLoginModal(t('agent.model.login', '登录后可切换线上模型'));
    }
    // Comes before `then`, because the thinking view shows the chosen `model` and not the entry
    // that was pressed.
    pickHostedModel(modelKey);
    then();
  }

  // The flag alone isn't enough: the view needs a chosen hosted model. If that model goes away, or
  // the source becomes local, the list view is drawn although `isThinkingView` is still true.
  if (isThinkingView && model && !usingLocal) {
    return (
      <>
        <div className="agent-popup-head">
          <StudioButton
            variant="ghost"
            size="compact"
            title={t('agent.model.back', '返回模型列表')}
            onClick={() => setThinkingView(false)}
          >
            <ChevronLeft /> {t('agent.thinking.title', '思考设置')}
          </StudioButton>
          <small className="truncate">{model.displayName}</small>
        </div>
        <AgentThinkingSettings {...choices} model={model} />
      </>
    );
  }
  // The source control shows `localConfig.source` and keeps no copy of its own; if the switch is
  // rejected, the reason appears below it. The chosen row is found with `entry === model`, which
  // compares identity, so `model` has to be the very object in `list` and not an equal copy.
  return (
    <>
      <div className="agent-popup-head">
        <strong>
          {usingLocal
            ? t('agent.model.local_title', '本地模型')
            : t('agent.model.cloud_title', '线上模型 ({count})', { count: list.length })}
        </strong>
        {!usingLocal && (
          <IconButton label={t('agent.model.refresh', '刷新模型列表')} onClick={() => void fetchModels()}>
            <RefreshCw className={clsx(models.loading && 'animate-spin')} />
          </IconButton>
        )}
      </div>
      {isDesktopRuntime() && (
        <div className="agent-form">
          <SegmentedControl
            options={[
              { value: 'cloud' as const, label: t('agent.model.cloud', '线上') },
              { value: 'local' as const, label: t('agent.model.local', '本地') },
            ]}
            value={localConfig.source}
            onChange={(source) => void setLlmSource(source).catch((error: unknown) => setSwitchError(errorText(error)))}
          />
          {switchError && <small className="is-error">{switchError}</small>}
        </div>
      )}
      {usingLocal && <LocalLlmSettings config={localConfig} />}
      {!usingLocal && list.length === 0 && <small className="agent-form">{emptyListText(models)}</small>}
      {!usingLocal && list.length > 0 && !user && (
        <small className="agent-form">{t('agent.model.login_hint', '点击任意模型可登录后切换')}</small>
      )}
      {!usingLocal && (
        <ul className="agent-rows">
          {list.map((entry) => (
            <li key={entry.modelKey} className={clsx('agent-row', entry === model && 'is-active')}>
              <button type="button" onClick={() => pick(entry, close)}>
                <ModelFacts model={entry} />
              </button>
              {entry === model && <Check className="text-accent" />}
              <IconButton
                label={t('agent.model.effort_of', '{name} 的思考强度', { name: entry.displayName })}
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

/**
 * Loading is checked before the error, so a new attempt after a failure shows the loading text and
 * not the old reason. The text for "no models" is left for a finished load without an error.
 */
function emptyListText({ loading, error }: Models): string {
  if (loading) return translate('agent.model.loading', '加载模型...');
  if (error) return translate('agent.model.failed', '加载失败: {reason}', { reason: error });
  return translate('agent.model.none', '暂无可用的智能体模型');
}

/**
 * The label, the tooltip and the `data-image-input` attribute all come from the one `imageInput`
 * value, so they can't disagree. A model without a vendor shows "AI", and one without pricing
 * shows no price.
 */
function ModelFacts({ model }: { model: AgentModel }) {
  const { t } = useLanguage();
  const { pricing } = model;
  const imageInput = imageInputOf(model);
  const { label, tooltip } = imageCapabilityCopy(imageInput);
  return (
    <>
      <span className="agent-line">
        <span className="agent-row-title">{model.displayName}</span>
        {model.isDefault && <span className="agent-tag is-accent">{t('agent.model.is_default', '默认')}</span>}
        {model.tier === 'flagship' && <span className="agent-tag is-warn">{t('agent.model.flagship', '旗舰')}</span>}
      </span>
      <small className="agent-line">
        {model.vendor || 'AI'}
        {model.supportsTools && <span className="agent-tag">{t('agent.model.tools', '工具')}</span>}
        <span className="agent-tag" data-image-input={imageInput} title={tooltip}>
          {label}
        </span>
        {pricing && (
          <span>
            {t('agent.model.price', '{input}/{output} 积分/M', {
              input: pricing.inputCreditsPerMillion,
              output: pricing.outputCreditsPerMillion,
            })}
          </span>
        )}
      </small>
    </>
  );
}
