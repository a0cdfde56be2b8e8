/*
 * Records an answer while the button is held, uploads it and has the backend match it. The
 * recording passes from `useVoiceHoldToTalk` to `tryRecording`, which tells the parent of its
 * progress through `onStep`. The parent turns these steps into state and hands `isMatching` back,
 * while the upload is tracked here. After the result has been shown, the trial is saved as a debug
 * record.
 */
import { LoaderCircle, Mic } from 'lucide-react';
import { useState } from 'react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { saveVoiceDebugRecord } from '../voice/debugRecords.ts';
import { getStoredMicrophoneId } from '../voice/microphones.ts';
import { useVoiceHoldToTalk } from '../voice/useVoiceHoldToTalk.ts';
import { uploadAudioBlobToOss } from './audioUpload.ts';
import type { IntentTestBenchProps } from './IntentTestBench.tsx';
import { matchVoiceIntentRemotely, type RemoteVoiceIntentResult } from './remoteMatching.ts';

/**
 * A step describes the whole state of the trial, not a change to it, so a missing field means that
 * there is no such thing now.
 */
export interface VoiceTrialStep {
  error?: string;
  isMatching?: boolean;
  result?: RemoteVoiceIntentResult;
}

interface VoiceTrialProps extends IntentTestBenchProps {
  isMatching: boolean;
  onStep: (step: VoiceTrialStep) => void;
}

/** A smaller recording can't contain a word. */
const MIN_BYTES = 500;

/**
 * Failures that have a status of their own in the debug record. The others are recorded as
 * "failed".
 */
const STATUSES = { timeout: 'timeout', credits: 'credits_exceeded' } as const;

/** The button that is held while speaking. Changes of the voice's level redraw this component only. */
export function VoiceTrial(props: VoiceTrialProps) {
  const { t } = useLanguage();
  const { isMatching, onStep } = props;
  const projectRoot = useProjectRoot();
  const [isUploading, setIsUploading] = useState(false);

  // Runs in a fixed order: check the size, clear the last outcome, upload, match, show, record. It
  // stops at the first failure before the match, and then no debug record is written.
  const tryRecording = async (recording: Blob) => {
    // 499 bytes are refused, 500 are accepted. The check comes before the upload, so an accidental
    // tap costs no request.
    if (recording.size < MIN_BYTES) {
      return onStep({ error: t('inspector.intent.too_short', '说话时间过短，请按住按钮完整说出测试语句后再松开') });
    }
    // Removes the previous result, which would otherwise stand beside the new upload as if it
    // belonged to it.
    onStep({});
    setIsUploading(true);
    const upload = await uploadAudioBlobToOss(recording);
    // Nothing is awaited between this and the step that sets `isMatching`, so React applies both
    // together and the button can't be pressed in between.
    setIsUploading(false);
    if (!upload.success)
      return onStep({ error: upload.error || t('inspector.intent.upload_failed', '音频直传 OSS 失败') });

    const { options, hints, prompt } = props;
    const { fileUrl, format } = upload;
    onStep({ isMatching: true });
    // Starts after the upload, so the recorded latency covers the matching alone.
    const startedAt = performance.now();
    const result = await matchVoiceIntentRemotely({ audioUrl: fileUrl, format, candidates: options, hints, prompt });
    // A failed match is passed on too, since it comes as a result with `failure` set. It gets a
    // debug record like a successful one.
    onStep({ result });
    const latencyMs = Math.round(performance.now() - startedAt);
    // Not awaited: the author already has the result, and saving must not hold up the next trial.
    void saveVoiceDebugRecord({
      projectRoot,
      recording,
      format,
      ossUrl: fileUrl,
      latencyMs,
      ...describeTrial(props, result),
    });
  };
  const voice = useVoiceHoldToTalk({
    minDurationMs: 350,
    deviceId: getStoredMicrophoneId() ?? undefined,
    onRecordEnd: (recording) => void tryRecording(recording),
    // A refused recording is shown like any other error of a trial and clears the previous result.
    onRefused: (error) => onStep({ error }),
  });
  const isBusy = isUploading || isMatching;
  const isRecording = voice.state === 'recording';
  // The order matters: the busy states come first, and whether letting go cancels is asked only
  // while recording.
  const label = () => {
    if (isUploading) return t('inspector.intent.uploading', 'SenseVoice 语音转写中…');
    if (isMatching) return t('inspector.intent.understanding', '云端大模型语义理解中…');
    if (!isRecording) return t('inspector.intent.hold', '按住说话进行测试');
    return voice.isWillCancel
      ? t('inspector.intent.let_go', '松开取消录音')
      : t('inspector.intent.recording', '正在录音，拖离按钮可取消');
  };
  return (
    <StudioButton
      className="voice-trial"
      variant={isRecording ? (voice.isWillCancel ? 'danger' : 'primary') : 'secondary'}
      disabled={isBusy}
      onPointerDown={voice.handlePointerDown}
    >
      {isBusy ? <LoaderCircle className="animate-spin" /> : !isRecording && <Mic />}
      {isRecording && !voice.isWillCancel && (
        <span className="voice-levels" aria-hidden>
          {voice.audioLevels.map((level, bar) => (
            // oxlint-disable-next-line react/no-array-index-key -- the bars never change places
            <i key={bar} style={{ height: 3 + 10 * level, opacity: 0.45 + 0.55 * level }} />
          ))}
        </span>
      )}
      {label()}
    </StudioButton>
  );
}

/**
 * Turns a trial into the fields of a debug record: where it took place, what the model was given
 * and what it answered.
 */
function describeTrial(props: VoiceTrialProps, result: RemoteVoiceIntentResult) {
  const { options, hints, nodeId, nodeTitle, chapterIndex, chapterTitle } = props;
  // A result may come without a context, for example after a failure, and the lookups below then
  // give undefined.
  const { context = {}, failure, message, optionId, ...answer } = result;
  // The values of the context are untyped, so anything but a string is left out of the fields that
  // need text.
  const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
  // Uses `translate`, since a plain function can't call the hook.
  const title = nodeTitle
    ? translate('inspector.intent.node_record', '节点「{nodeTitle}」语音组件测试', { nodeTitle })
    : undefined;
  // The model key of the answer wins over the one in the context, and the prompt of the props over
  // the context's. The status of a result without `failure` is "success"; "credits" becomes
  // "credits_exceeded", and "network", which `STATUSES` lacks, becomes "failed".
  return {
    source: { type: 'test_bench' as const, title, chapterIndex, chapterTitle, nodeId, nodeTitle },
    aiContext: {
      modelKey: answer.modelKey ?? textOf(context.modelKey),
      feature: textOf(context.feature),
      prompt: props.prompt ?? textOf(context.prompt),
      variables: context.variables as Record<string, unknown> | undefined,
      candidates: options.map(({ id, text }) => ({ id, text, intentHints: hints[id] })),
      systemPrompt: context.systemPrompt,
      userPromptText: context.userPromptText,
      messages: context.messages,
    },
    aiResult: {
      status: failure
        ? ((STATUSES as Partial<Record<string, 'timeout' | 'credits_exceeded'>>)[failure] ?? 'failed')
        : 'success',
      transcription: answer.transcription,
      matchedOptionId: optionId,
      confidence: answer.confidence,
      reason: answer.reason,
      hallucinated: answer.hallucinated,
      rawResponse: answer.rawResponse,
      errorMessage: message,
    } as const,
  };
}
