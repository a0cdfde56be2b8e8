/*
 * Registers the actions that work on an interaction's option hints, and writes action results into
 * the record. The actions themselves store nothing: they return an object, and the code that ran
 * them passes it to applyHostActionResult.
 */
import { judgeLocalMatch, matchIntentLocally, resolveLeadThreshold } from '#core';
import type { InspectorContext } from '#studio/components/inspector/schema.ts';
import { expandUtterances, mergeExpansions } from '#studio/player-extensibility/intents/expansion.ts';
import { type IntentProbeResult, matchIntentRemotely } from '#studio/player-extensibility/intents/remoteMatching.ts';
import { asRecord, hintsOf } from '#studio/registries/host-inspector/hostContext.ts';
import { type HostActionArgs, registerHostInspectorAction } from '#studio/registries/host-inspector/registry.ts';

/** Finds the option that a sentence means: by plain rules, and by a language model if the rules aren't sure. */
async function runProbe(args: HostActionArgs): Promise<IntentProbeResult> {
  const { options, hints, prompt, leadMargin, signal, onLocal } = args;
  const text = args.text?.trim() ?? '';
  const threshold = resolveLeadThreshold(leadMargin);
  const local = matchIntentLocally({ text, candidates: options, hints });
  // Reported before the remote match is awaited, so a caller can already show the local one.
  onLocal?.(local);
  const found = { local, threshold, ...judgeLocalMatch(local, threshold) };
  // The remote call is skipped after a clear local hit, and also if there is no sentence or no
  // option to match.
  if (found.localHit || !text || !options.length) return found;
  return { ...found, remote: await matchIntentRemotely({ input: text, candidates: options, hints, prompt, signal }) };
}

export function registerBuiltinHostActions(): void {
  registerHostInspectorAction({
    id: 'intent.expandUtterances',
    title: 'AI 扩充说法',
    requires: ['intent.remote'],
    run: ({ options, hints, prompt, signal }) => expandUtterances({ options, hints, prompt, signal }),
  });
  registerHostInspectorAction({ id: 'intent.probe', title: '识别探测', requires: ['intent.text'], run: runProbe });
  // The empty object is a result too: it replaces the stored hints and so clears them, whereas
  // returning nothing would leave them.
  registerHostInspectorAction({ id: 'intent.clearHints', title: '清空线索', run: () => ({ hints: {} }) });
}

/** Stores an action's result in `optionIntents`: `expansions` are merged into the hints there, `hints` replace them. */
export function applyHostActionResult(context: InspectorContext, result: unknown): void {
  const { expansions, hints } = asRecord(result) ?? {};
  if (asRecord(expansions)) {
    // Hints with 绕 for a and expansions with 走 for a give both, in this order. The hints are read
    // from the given context, so it must be the latest one.
    const merged = mergeExpansions(hintsOf(context.data.optionIntents), expansions as Record<string, string[]>);
    context.setValue('optionIntents', merged);
  } else if (asRecord(hints)) {
    context.setValue('optionIntents', hints);
  }
}
