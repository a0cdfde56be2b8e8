/** This page's copy of the author's own model settings. The API key stays in the main process. */
import { translate } from '#studio/i18n/language.tsx';
import type { LocalLlmConfigInput, LocalLlmPublicConfig, VantoroDesktop } from '#studio/platform/desktopBridge.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { DEFAULT_LOCAL_LLM_CONFIG } from '../../../desktop/bridge/localModel.ts';

export type { LocalLlmPublicConfig };

export const LOCAL_MODEL_KEY = 'local';

const config = createSignalStore(DEFAULT_LOCAL_LLM_CONFIG);

/** Gives the endpoint's name. The default name is translated. */
export const localModelName = ({ displayName }: LocalLlmPublicConfig): string =>
  displayName === DEFAULT_LOCAL_LLM_CONFIG.displayName ? translate('agent.model.local_title', '本地模型') : displayName;

export const getLocalLlmConfig = config.get;
export const subscribeLocalLlmConfig = config.subscribe;
export const isLocalLlmSource = (): boolean => config.get().source === 'local';

export function requireLocalLlmBridge(): VantoroDesktop['llm'] {
  const bridge = globalThis.vantoroDesktop?.llm;
  if (!bridge) throw new Error(translate('agent.local.desktop_only', '本地模型仅桌面端可用'));
  return bridge;
}

function remember(view: LocalLlmPublicConfig): LocalLlmPublicConfig {
  config.set(view);
  return view;
}

const refreshLocalLlmConfig = async (): Promise<LocalLlmPublicConfig> =>
  remember((await globalThis.vantoroDesktop?.llm.getConfig()) ?? DEFAULT_LOCAL_LLM_CONFIG);

export const saveLocalLlmConfig = async (input: LocalLlmConfigInput): Promise<LocalLlmPublicConfig> =>
  remember(await requireLocalLlmBridge().saveConfig(input));

export const setLlmSource = (source: LocalLlmPublicConfig['source']): Promise<LocalLlmPublicConfig> =>
  saveLocalLlmConfig({ source });

/** Settles when the settings are read. A task waits for this, or its first request could go to the wrong source. */
export const localLlmConfigRead: Promise<unknown> = refreshLocalLlmConfig().catch((error: unknown) =>
  console.warn('[agent] 无法读取本地模型设置:', error),
);
