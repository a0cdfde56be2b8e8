/*
 * Lets an author try an answer and see which branch it takes. A typed answer goes through the
 * `intent.probe` action, which gives a local match and possibly a remote one; a spoken answer
 * comes from `VoiceTrial` as a series of steps. Both paths write to the same `local`, `remote`,
 * `error` and running states, from which the verdict is worked out anew on every render. A typed
 * trial may write its results only while its signal isn't aborted.
 */
import { useEffect, useRef, useState } from 'react';
import type { IntentMatch, OptionIntents } from '#core';
import type { StandardPloqOption } from '#schema';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { runHostInspectorAction, STUDIO_HOST_CAPABILITIES } from '#studio/registries/host-inspector/registry.ts';
import { IntentTestBenchVerdict } from './IntentTestBenchVerdict.tsx';
import { missingStickersText } from './missingStickers.ts';
import type { IntentProbeResult, RemoteIntentResult } from './remoteMatching.ts';
import { outcomeWithoutModel, resolveVerdict } from './verdict.ts';
import { VoiceTrial, type VoiceTrialStep } from './VoiceTrial.tsx';

export interface IntentTestBenchProps {
  options: StandardPloqOption[];
  /**
   * Passed to `missingStickersText` to explain why there is nothing to match when `options` is
   * empty.
   */
  exitsWithoutSticker: string[];
  hints: OptionIntents;
  /** How strictly the interaction judges answers. */
  leadMargin: number;
  fallbackOptionId?: string | undefined;
  prompt?: string;
  /**
   * This and the fields below aren't used for matching. They go on to `VoiceTrial`, which writes
   * them into the debug record of a spoken trial.
   */
  nodeId?: string;
  nodeTitle?: string;
  chapterIndex?: number;
  chapterTitle?: string;
}

/** Tries out which branch a typed or spoken answer takes. */
export function IntentTestBench(props: IntentTestBenchProps) {
  const { options, exitsWithoutSticker, hints, leadMargin, fallbackOptionId, prompt } = props;
  const { t } = useLanguage();
  const [mode, setMode] = useState<'text' | 'voice'>('text');
  const [input, setInput] = useState('');
  const [transcription, setTranscription] = useState('');
  const [error, setError] = useState('');
  const [local, setLocal] = useState<IntentMatch | null>(null);
  const [remote, setRemote] = useState<RemoteIntentResult | null>(null);
  const [isRemoteRunning, setIsRemoteRunning] = useState(false);
  // Belongs to the latest typed trial. A new trial aborts it, and so does unmounting, so that a
  // late answer can't replace newer results.
  const trial = useRef<AbortController>(null);
  useEffect(() => () => trial.current?.abort(), []);

  // Enter can start a trial while another is running, although the button is disabled then. The
  // older one is aborted first and from then on leaves the state alone.
  const tryText = async () => {
    const text = input.trim();
    if (!text) return;
    trial.current?.abort();
    // Comes after the abort, so an earlier trial that is still running can't overwrite this
    // message.
    if (!options.length) return showStep({ error: missingStickersText(exitsWithoutSticker) });
    const current = new AbortController();
    trial.current = current;
    const { signal } = current;
    setIsRemoteRunning(true);
    setRemote(null);
    setError('');
    try {
      // `onLocal` lets the probe show its local match while the remote one is still awaited. The
      // final result sets `local` once more.
      const args = { text, options, hints, prompt, leadMargin, signal, onLocal: setLocal };
      const capabilities = STUDIO_HOST_CAPABILITIES;
      const result = (await runHostInspectorAction('intent.probe', { ...args, capabilities })) as IntentProbeResult;
      // An action may still finish normally after its signal was aborted, so the signal is checked
      // here as well as in the catch block.
      if (signal.aborted) return;
      setLocal(result.local);
      setRemote(result.remote ?? null);
    } catch (failure) {
      if (!signal.aborted) setError(errorText(failure));
    }
    // An aborted trial must not clear this, or the button would show its successor as finished
    // while that is still waiting.
    if (!signal.aborted) setIsRemoteRunning(false);
  };

  // Replaces the whole outcome: a field that the step lacks is cleared. An empty step thus wipes
  // the last error and result, and `{ isMatching: true }` shows a running match with neither. A
  // spoken answer has no local match, so `local` is dropped too.
  const showStep = (step: VoiceTrialStep) => {
    setError(step.error ?? '');
    setLocal(null);
    setRemote(step.result ?? null);
    setIsRemoteRunning(step.isMatching === true);
    // The heard text also fills the text field, so the author can switch to typing and try
    // variants of it. A step without a transcription keeps the previous one.
    if (step.result?.transcription) {
      setTranscription(step.result.transcription);
      setInput(step.result.transcription);
    }
  };

  const verdict = resolveVerdict({ mode, options, leadMargin, local, remote, isRemoteRunning });
  // Worked out for typed answers only; after a spoken one the fallback option isn't mentioned.
  const outcome = verdict && mode === 'text' && outcomeWithoutModel(verdict, options, fallbackOptionId);
  return (
    <div className="prop-rows">
      <SegmentedControl<typeof mode>
        options={[
          { value: 'text', label: t('inspector.intent.mode_text', '文字测试') },
          { value: 'voice', label: t('inspector.intent.mode_voice', '语音录音') },
        ]}
        value={mode}
        onChange={setMode}
      />
      {mode === 'text' ? (
        <div className="intent-trial">
          <input
            className="studio-input"
            aria-label={t('inspector.intent.trial', '测试语句')}
            placeholder={t('inspector.intent.trial_example', '输入测试语句，如：接听电话')}
            value={input}
            onChange={(event) => setInput(event.target.value)}
            onKeyDown={(event) => {
              // While an input method is composing, Enter confirms the word and must not start a
              // trial.
              if (event.key === 'Enter' && !isComposing(event)) void tryText();
            }}
          />
          <StudioButton
            size="compact"
            variant="primary"
            title={t('inspector.intent.trial_tip', '点击测试识别匹配逻辑 (Enter)')}
            disabled={!input.trim() || isRemoteRunning}
            onClick={tryText}
          >
            {isRemoteRunning ? t('inspector.intent.judging', '分析中') : t('inspector.intent.try', '试试')}
          </StudioButton>
        </div>
      ) : (
        <>
          <VoiceTrial {...props} isMatching={isRemoteRunning} onStep={showStep} />
          {transcription && (
            <p className="prop-help">{t('inspector.intent.heard', '转写文本：“{text}”', { text: transcription })}</p>
          )}
        </>
      )}
      {error && (
        <p role="alert" className="text-err">
          {error}
        </p>
      )}
      {verdict && <IntentTestBenchVerdict verdict={verdict} local={local} remote={remote} />}
      {outcome && <p className="prop-help">{outcome}</p>}
    </div>
  );
}
