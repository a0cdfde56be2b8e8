/*
 * Summarises the model history of the active conversation outside any task, then books the usage
 * as a task without steps. A busy flag is raised before the first await and lowered in the finally
 * block; sending checks the same flag, so no task is sent while the history is being replaced. The
 * stored transcript is changed only when the summary succeeded and the conversation still has
 * messages, whereas the panel's last answer gets the report either way.
 */
import { errorText } from '#studio/platform/errorText.ts';
import { compactHistory } from '../context/compaction.ts';
import { contextWindowOf } from '../context/tokens.ts';
import { agentCompactBusy, agentSessionRuntime } from '../conversations/runState.ts';
import { agentSessionStore } from '../conversations/store.ts';
import { changeTranscript, loadHistory, loadTranscript } from '../conversations/transcripts.ts';
import { newAgentId } from '../ids.ts';
import { chooseAdapters } from '../models/adapters.ts';
import { settleAgentTask, UsageLedger } from '../models/settlement.ts';
import { skillForMode } from '../skills/skills.ts';
import { withCompaction } from '../steps/reducer.ts';
import type { AgentSessionOptions } from './controls.ts';

/** Compacts the active conversation's history for its next task. The messages in the panel stay. */
export async function compactSessionNow(options: AgentSessionOptions): Promise<void> {
  const conversations = agentSessionStore.ofOpenWork();
  const { root } = conversations;
  const sessionId = conversations.getActiveSessionId();
  // No await lies between this check and the next line, so two quick calls can't both get past it.
  if (agentSessionRuntime.get(sessionId).running || agentCompactBusy.get()) return;
  agentCompactBusy.set(true);
  agentSessionRuntime.update(sessionId, { error: null });
  try {
    // Taken before the model is asked, because slice(known) below keeps what came later: with 6
    // messages now and 8 at the end, the last 2 follow the summary. Without a transcript it is
    // undefined, and slice then keeps everything stored.
    const known = (await loadTranscript(root, sessionId))?.messages.length;
    const history = await loadHistory(root, sessionId, await conversations.readSessionMessages(sessionId));
    // An empty history costs no request and no settlement; the finally block still lowers the
    // flag.
    if (history.length === 0) return;
    const taskId = newAgentId('task');
    const ledger = new UsageLedger();
    const { llm, light } = chooseAdapters({ ...options, taskId, textOnly: true, onStepUsage: ledger.add });
    const result = await compactHistory({
      messages: [{ role: 'system', content: skillForMode(options.agentMode).systemPrompt }, ...history],
      light,
      fallback: llm,
      signal: new AbortController().signal,
      compactRequestTokenLimit: contextWindowOf(options.contextSize),
    });
    const report = { ...result, reason: 'manual' } as const;
    // A conversation that was cleared meanwhile stays empty.
    const isKept = (await conversations.readSessionMessages(sessionId)).length > 0;
    // Reports and notes of a revert may have been added during the compaction, so they are kept.
    if (isKept && !result.failed)
      await changeTranscript(root, sessionId, (stored) => [...result.messages, ...stored.slice(known)]);
    // A conversation without an answer has nowhere to show the report, so its messages are handed
    // back as they are.
    conversations.updateSessionMessages(sessionId, (messages) => {
      const index = messages.findLastIndex(({ role }) => role === 'assistant');
      return index < 0 ? messages : messages.with(index, withCompaction(messages[index]!, report));
    });
    const status = result.failed ? 'error' : 'success';
    const { modelKey } = options;
    // Runs after a failed summary too, with whatever usage the ledger has gathered by then.
    await settleAgentTask({
      taskId,
      sessionId,
      modelKey,
      ledger,
      steps: [],
      durationMs: 0,
      status,
      compactions: [report],
    });
  } catch (error) {
    agentSessionRuntime.update(sessionId, { error: errorText(error) });
  } finally {
    agentCompactBusy.set(false);
  }
}
