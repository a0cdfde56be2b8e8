/*
 * Edits and saves the settings of a local model. The fields are filled from `config` once and then
 * live in the form's own state, so a later change of `config` doesn't replace typed text. Saving
 * also sets the source to `local`, so one press both stores the settings and switches to them.
 * After a failure the typed values stay, with the reason below them.
 */
import { type ChangeEvent, useState } from 'react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { DEFAULT_LOCAL_LLM_CONFIG } from '../../../../desktop/bridge/localModel.ts';
import { type LocalLlmPublicConfig, localModelName, saveLocalLlmConfig } from '../../models/localConfig.ts';

/** The author's own endpoint. The key goes to the main process, which never gives it back. */
export function LocalLlmSettings({ config }: { config: LocalLlmPublicConfig }) {
  const { t } = useLanguage();
  const [values, setValues] = useState({
    displayName: localModelName(config),
    baseUrl: config.baseUrl,
    modelId: config.modelId,
    apiKey: '',
  });
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState('');
  // Gives the props that tie an input to the value of the same name, so each name must be a key of
  // `values`.
  const field = (name: keyof typeof values) => ({
    className: 'studio-input',
    spellCheck: false,
    value: values[name],
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => setValues({ ...values, [name]: target.value }),
  });

  async function save() {
    setError('');
    setSaving(true);
    try {
      // An empty or blank field is sent as `undefined`, which fits the label's promise that the
      // saved key is kept.
      const apiKey = values.apiKey.trim() || undefined;
      const { baseUrl } = await saveLocalLlmConfig({ ...values, source: 'local', apiKey });
      // Shows the base URL as the save gave it back, and drops the key from the form. Starting
      // from `typed` instead of `values` keeps what was typed into the name or the model ID during
      // the save.
      setValues((typed) => ({ ...typed, baseUrl, apiKey: '' }));
    } catch (failure) {
      setError(errorText(failure));
    }
    // Reached after a failure too, since the error is caught above, so the button can be pressed
    // again.
    setSaving(false);
  }

  return (
    <form
      className="agent-form"
      // Keeps Shift+Tab from closing the menu around the form.
      onKeyDown={(event) => event.key === 'Tab' && event.stopPropagation()}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void save();
      }}
    >
      <label>
        {t('agent.local.name', '显示名')}
        <input {...field('displayName')} />
      </label>
      <label>
        Base URL
        <input {...field('baseUrl')} placeholder={DEFAULT_LOCAL_LLM_CONFIG.baseUrl} />
      </label>
      <label>
        {t('agent.local.model_id', '模型 ID')}
        <input {...field('modelId')} placeholder="gpt-4.1-mini" />
      </label>
      <label>
        {config.hasKey ? t('agent.local.key_saved', 'API Key（已保存，留空不改）') : 'API Key'}
        <input
          {...field('apiKey')}
          type="password"
          autoComplete="off"
          placeholder={config.hasKey ? '••••••••' : 'sk-...'}
        />
      </label>
      {config.keyIsTemporary && (
        <small>
          {t('agent_sidebar.no_key_service', '此系统没有密钥保管服务：密钥只保留到退出为止，下次启动需重新填写。')}
        </small>
      )}
      {error && (
        <small role="alert" className="is-error">
          {error}
        </small>
      )}
      <StudioButton type="submit" variant="primary" disabled={saving || !values.modelId.trim()}>
        {saving ? t('common.saving', '保存中…') : t('agent.local.save', '保存并使用本地模型')}
      </StudioButton>
    </form>
  );
}
