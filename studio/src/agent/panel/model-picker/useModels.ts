/** The models that the author can choose from: the backend's, or their own endpoint. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { throwOnOutage } from '#studio/auth/outage.ts';
import { useAuth } from '#studio/auth/session/context.ts';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { rememberImageModels } from '../../models/imageInput.ts';
import { parseLightModelKey, setCachedLightModelKey } from '../../models/lightModel.ts';
import { getLocalLlmConfig, LOCAL_MODEL_KEY, subscribeLocalLlmConfig } from '../../models/localConfig.ts';
import type { SettingsProps } from '../settings.ts';

const MODEL_STORAGE_KEY = 'halvenor:selected_agent_model';

export interface AgentModel {
  modelKey: string;
  displayName: string;
  vendor?: string;
  isDefault?: boolean;
  tier?: string;
  supportsTools?: boolean;
  supportsThinking?: boolean;
  imageInput?: string;
  pricing?: { inputCreditsPerMillion?: number; outputCreditsPerMillion?: number };
}

interface ModelList {
  list: AgentModel[];
  defaultKey?: string;
  loading: boolean;
  error?: string;
}

export type Models = ReturnType<typeof useModels>;

/**
 * Module-level, so each component that calls useModels reads the same list, and a fetch started by
 * one of them updates the others too.
 */
const hosted = createSignalStore<ModelList>({ list: [], loading: false });
const pickedKey = createSignalStore(readStoredText(MODEL_STORAGE_KEY));
/**
 * Number of the newest fetch. An answer that belongs to an older number is dropped.
 */
let latestFetch = 0;

/**
 * Returns only the fields to merge into the store, or throws. The light model key and the image
 * models are remembered only after the body has passed the check.
 */
async function readModels(): Promise<Partial<ModelList>> {
  const response = await fetch('/api/agent/models', { credentials: 'include' });
  if (response.status === 401 || response.status === 403) {
    throw new Error(translate('agent.model.login_first', '请先登录创作者账号以使用智能体'));
  }
  throwOnOutage(response);
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const body = (await response.json()) as { success?: boolean; data?: AgentModel[]; defaultModelKey?: string };
  // An empty result overwrites nothing: the earlier list and default key stay, and no error is
  // shown.
  if (body.success !== true || !Array.isArray(body.data)) return {};
  setCachedLightModelKey(parseLightModelKey(body));
  rememberImageModels(body.data, body.defaultModelKey);
  return { list: body.data, defaultKey: body.defaultModelKey };
}

/** Fetches the hosted models. After a failure the old list stays. */
export async function fetchModels(): Promise<void> {
  // If fetch 1 answers after fetch 2 has started, 1 no longer equals latestFetch and its outcome
  // is ignored. The loading flag then stays on until fetch 2 ends.
  const turn = ++latestFetch;
  hosted.set((state) => ({ ...state, loading: true, error: undefined }));
  const outcome = await readModels().catch((error: unknown) => ({ error: errorText(error) }));
  if (turn === latestFetch) hosted.set((state) => ({ ...state, ...outcome, loading: false }));
}

export function pickHostedModel(modelKey: string): void {
  storeText(MODEL_STORAGE_KEY, modelKey);
  pickedKey.set(modelKey);
}

/** Gives the models and the chosen one, and adapts the settings to it. */
export function useModels({ settings, onChangeSettings }: SettingsProps) {
  const userId = useAuth().user?.userId;
  const state = useSignalStore(hosted);
  const picked = useSignalStore(pickedKey);
  const localConfig = useSyncExternalStore(subscribeLocalLlmConfig, getLocalLlmConfig);
  // Runs on mount and again when the user changes, including on sign-in and sign-out.
  useEffect(() => void fetchModels(), [userId]);

  const models = useMemo(() => {
    const usingLocal = localConfig.source === 'local';
    const find = (key: unknown) => state.list.find(({ modelKey }) => modelKey === key);
    // A local endpoint wins outright. Otherwise the order is picked, default, first: with models a
    // and c, default c and a stored pick b, the result is c. The stored b is kept, so it counts
    // again if b returns to the list.
    const model: AgentModel | undefined = usingLocal
      ? { modelKey: LOCAL_MODEL_KEY, displayName: localConfig.displayName }
      : (find(picked) ?? find(state.defaultKey) ?? state.list[0]);
    return { ...state, model, localConfig, usingLocal, localReady: Boolean(localConfig.modelId) && localConfig.hasKey };
  }, [state, picked, localConfig]);

  const { modelKey, supportsThinking } = models.model ?? {};
  // The key is undefined while there is no model. onChangeSettings has to keep its identity
  // between renders, or this effect would run after each of them.
  useEffect(() => onChangeSettings({ modelKey }), [modelKey, onChangeSettings]);
  // Only an explicit false switches thinking off; a model that leaves the field out keeps the
  // setting. Nothing here switches it on again for a later model.
  useEffect(() => {
    if (supportsThinking === false && settings.enableThinking) onChangeSettings({ enableThinking: false });
  }, [supportsThinking, settings.enableThinking, onChangeSettings]);
  return models;
}
