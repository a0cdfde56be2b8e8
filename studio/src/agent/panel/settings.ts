/** The author's choices for the next task. Only the run mode and a picked model are stored. */
import { useCallback, useState } from 'react';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import type { AgentSessionOptions } from '../task/controls.ts';

const AGENT_MODE_STORAGE_KEY = 'halvenor:selected_agent_mode';
const AGENT_APPROVAL_STORAGE_KEY = 'halvenor:selected_agent_approval';

/**
 * Each option is required except the model key, which stays undefined until a model is known.
 */
export type AgentSettings = Required<Omit<AgentSessionOptions, 'modelKey'>> & { modelKey?: string };

export interface SettingsProps {
  settings: AgentSettings;
  onChangeSettings: (changes: Partial<AgentSettings>) => void;
}

/**
 * Missing or unknown stored values fall back to agent mode and automatic review. A stored
 * "require-all" is read as "user".
 */
const readSettings = (): AgentSettings => ({
  agentMode: readStoredText(AGENT_MODE_STORAGE_KEY) === 'chat' ? 'chat' : 'agent',
  approvalsReviewer: ['user', 'require-all'].includes(readStoredText(AGENT_APPROVAL_STORAGE_KEY) ?? '')
    ? 'user'
    : 'auto-review',
  enableThinking: true,
  thinkingEffort: 'medium',
  contextSize: '200k',
});

export function useAgentSettings(): SettingsProps {
  const [settings, setSettings] = useState(readSettings);
  // Merges a partial change into the current settings. The empty dependency list keeps the
  // function's identity stable, which effects that depend on it rely on.
  const onChangeSettings = useCallback((changes: Partial<AgentSettings>) => {
    // Only a change that names the mode writes it, so other changes leave the stored value alone.
    if (changes.agentMode) storeText(AGENT_MODE_STORAGE_KEY, changes.agentMode);
    if (changes.approvalsReviewer) storeText(AGENT_APPROVAL_STORAGE_KEY, changes.approvalsReviewer);
    setSettings((current) => ({ ...current, ...changes }));
  }, []);
  return { settings, onChangeSettings };
}
