/*
 * Turns a viewer's typed or recorded answer in the simulator into the choice of an option, and
 * reports that choice to the story through a bridge. Typed text is first matched locally and goes
 * to a remote model only if that is inconclusive; a recording is uploaded and then judged by a
 * remote model. If no option is found, a fallback moves the story on. One current turn is shared
 * by all steps: each result is checked against it by identity, so work that finishes after a newer
 * answer has no effect on the story.
 */
import {
  isAmbiguous,
  isStudioVoiceToken,
  judgeLocalMatch,
  matchIntentLocally,
  MIN_USABLE_SCORE,
  type StudioVoiceAction,
  type StudioVoiceToken,
} from '#core';
import type { PloqSnapshot, VariableValue } from '#schema';
import type { StoryBridgeDriver } from '#studio/core-api/simulatorProtocol.ts';
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { uploadAudioBlobToOss } from '#studio/player-extensibility/intents/audioUpload.ts';
import {
  matchIntentRemotely,
  matchVoiceIntentRemotely,
  type RemoteVoiceIntentResult,
} from '#studio/player-extensibility/intents/remoteMatching.ts';
import {
  resolveHumanReadableVariables,
  saveVoiceDebugRecord,
} from '#studio/player-extensibility/voice/debugRecords.ts';
import { getStoredMicrophoneId } from '#studio/player-extensibility/voice/microphones.ts';
import {
  getPrewarmedMicrophoneStream,
  prewarmMicrophone,
} from '#studio/player-extensibility/voice/microphoneStream.ts';
import { recordVoice, SILENT_LEVELS, type VoiceRecording } from '#studio/player-extensibility/voice/recording.ts';
import {
  findSpokenQuestion,
  judgeRemoteAnswer,
  percent,
  type SpokenQuestion,
  textJudge,
  voiceJudge,
} from './spokenAnswers.ts';

/**
 * Read again through `#look` whenever it is needed, so a session sees the current interaction and
 * variables without being rebuilt.
 */
export interface VoiceSessionInput {
  snapshot: PloqSnapshot;
  /** The interaction that the player shows; empty while it shows none. */
  interactionId: string;
  variables: Record<string, VariableValue>;
  projectRoot: string | null;
  selectedMicrophoneId: string;
}

/**
 * One spoken or typed answer that is being judged. A new answer replaces it, and late results for the old one are
 * dropped.
 */
interface Turn {
  /**
   * Returned with the answer, so that the bridge can tell which request it belongs to.
   */
  token: StudioVoiceToken;
  question: SpokenQuestion;
  /**
   * Set to false by a stop or a cancel. `startRecordingSession` reads it after waiting for the
   * microphone, when no `recording` exists yet that could be finished.
   */
  isRecording: boolean;
  recording?: VoiceRecording;
}

type AnswerPort = Pick<StoryBridgeDriver, 'resolveVoiceIntent' | 'setVoiceAudioLevels'>;
/** Without an option's id, the viewer is asked to answer again. */
type Answer = (optionId: string, text: string) => void;

const LEVELS_EVERY_MS = 50;
/** How many answers models may judge a minute. The author pays for each, and any code in the player can send them. */
const MOST_PAID_PER_MINUTE = 10;

/** Finds the option that a viewer means by a sentence, spoken or typed into the simulated device. */
export class SimulatorVoiceSession {
  readonly #bridge: AnswerPort;
  readonly #look: () => VoiceSessionInput;
  #turn: Turn | null = null;
  /**
   * Times of the model requests granted in the last minute, in milliseconds. They belong to the
   * session, not to a turn, so a new answer doesn't reset the count.
   */
  #paidAt: number[] = [];

  constructor(bridge: AnswerPort, look: () => VoiceSessionInput) {
    this.#bridge = bridge;
    this.#look = look;
  }

  /**
   * Start and submit open a new turn, while stop and cancel act on the current one and need the
   * same owner. The promise settles when the work for the action is done, including any remote
   * judging.
   */
  async handleVoiceAction({ type, token, interactionId, text = '' }: StudioVoiceAction): Promise<void> {
    if (!isStudioVoiceToken(token)) {
      return pushLog(
        'warn',
        translate('play_log.speech_late_request', '[语音交互] 拒绝缺少 execution/owner 凭证的异步语音请求'),
      );
    }
    // Without a turn this compares undefined with the owner's id and gives false. That is what
    // makes the `this.#turn!` below hold.
    const isOwner = this.#turn?.token.ownerId === token.ownerId;
    if (type === 'CANCEL_RECORD') return isOwner ? this.cancelRecordingSession() : undefined;
    if (type === 'STOP_RECORD') return isOwner ? this.stopRecordingSession(this.#turn!) : undefined;

    // This runs before the question is checked, so a start or submit that is then turned down has
    // still ended the previous answer.
    this.cancelRecordingSession();
    const { nodeId } = token.execution;
    const shown = this.#look();
    // The node in the token must be the one on show. A request for an interaction that the story
    // has already left ends here, before it can cost anything.
    const question = nodeId === shown.interactionId && findSpokenQuestion(shown.snapshot, nodeId, shown.variables);
    if (!question || (interactionId && interactionId !== nodeId)) return;
    const turn: Turn = { token, question, isRecording: type === 'START_RECORD' };
    // Set before the first await, because every later step recognises its own turn by comparing it
    // with this field.
    this.#turn = turn;
    if (type === 'START_RECORD') await this.startRecordingSession(turn);
    else if (text.trim()) await this.#answerText(turn, text.trim());
  }

  /** Cancels the current answer. The shared microphone stays open. */
  cancelRecordingSession(): void {
    const turn = this.#turn;
    // Clearing the field first turns the old turn's pending results into late ones. The recording
    // is then finished only to end it; its audio is ignored.
    this.#turn = null;
    if (!turn) return;
    turn.isRecording = false;
    void turn.recording?.finish();
  }

  /**
   * Waits only if no open stream fits the chosen device. Errors end up in the log and aren't
   * thrown to the caller.
   */
  async startRecordingSession(turn: Turn): Promise<void> {
    try {
      const device = this.#look().selectedMicrophoneId.trim() || (getStoredMicrophoneId() ?? undefined);
      const stream = getPrewarmedMicrophoneStream(device) ?? (await prewarmMicrophone(device));
      // The turn may have been stopped or cancelled while the microphone was opening. Without this
      // check, a recording would start that nobody ends.
      if (!turn.isRecording) return;
      if (!stream) {
        return pushLog(
          'error',
          translate(
            'play_log.speech_microphone_cant',
            '[语音交互] 无法获取麦克风音频流，请检查麦克风权限与硬件设备连接',
          ),
        );
      }
      turn.recording = recordVoice(stream, this.#createLevelReport());
      const microphone =
        stream.getAudioTracks()[0]?.label || translate('play_log.systems_microphone', '系统默认麦克风');
      pushLog(
        'info',
        translate('play_log.speech_recording', '[语音交互] 启动麦克风录音采集，硬件设备: 【{microphone}】', {
          microphone,
        }),
      );
    } catch (error) {
      pushLog(
        'error',
        translate('play_log.speech_recording_failed', '[语音交互] 麦克风录音异常: {error}', {
          error: errorText(error),
        }),
      );
    }
  }

  /** Reports the voice's levels to the meter on the device, but not for every frame. */
  #createLevelReport(): (levels: readonly number[]) => void {
    let reportedAt = 0;
    return (levels) => {
      const now = performance.now();
      // Silence is recognised by identity with `SILENT_LEVELS` and always passes, so that the
      // meter can drop to zero. Other levels need 50 ms since the last report: after one at 1000
      // ms, one at 1030 is dropped and one at 1050 goes through.
      if (levels !== SILENT_LEVELS && now - reportedAt < LEVELS_EVERY_MS) return;
      reportedAt = now;
      this.#bridge.setVoiceAudioLevels(levels);
    };
  }

  async stopRecordingSession(turn: Turn): Promise<void> {
    turn.isRecording = false;
    const { recording } = turn;
    // Taking the recording off the turn keeps a cancel during the wait from finishing it a second
    // time. A repeated stop finds no recording and does nothing.
    delete turn.recording;
    const audio = await recording?.finish();
    // Empty audio is ignored, and so is audio whose turn was replaced while the recording was
    // being finished.
    if (audio?.size && this.#turn === turn) await this.#answerRecording(turn, audio);
  }

  /**
   * Both asks and books: a true result has already used up one of the ten places, even if the
   * request later fails. The window slides, so after ten requests the next is granted once the
   * oldest is 60 seconds old.
   */
  #mayPay(): boolean {
    const now = Date.now();
    this.#paidAt = this.#paidAt.filter((time) => now - time < 60_000);
    // `push` returns the new length, which is at least 1, so this records the time and returns
    // true.
    if (this.#paidAt.length < MOST_PAID_PER_MINUTE) return this.#paidAt.push(now) > 0;
    pushLog(
      'warn',
      translate('play_log.too_many_answers', '[意图识别] 一分钟内的回答过多，为免耗费积分，暂不请求云端模型'),
    );
    return false;
  }

  /**
   * Binds the answer to its turn. The comparison happens when the answer is given, not when this
   * is called, and that is what drops results which arrive after a newer turn began.
   */
  #answerFor(turn: Turn): Answer {
    return (optionId, text) => {
      if (this.#turn === turn) this.#bridge.resolveVoiceIntent(optionId, text, turn.token);
    };
  }

  /**
   * Local matching comes first because it needs no request and doesn't count towards the limit.
   */
  async #answerText(turn: Turn, text: string): Promise<void> {
    const { question } = turn;
    const { candidates, hints, threshold, variables, interaction } = question;
    const answer = this.#answerFor(turn);
    const branches = candidates.map((option) => `${option.text || option.id} (ID: ${option.id})`).join(' | ');
    pushLog(
      'info',
      translate('play_log.answer_typed', '[意图识别] 收到文字输入（文本: "{text}"，可选分支: [{branches}]）', {
        text,
        branches,
      }),
    );
    // With no options open there is nothing to fall back on either, so the viewer is asked to
    // answer again.
    if (!candidates.length) return answer('', text);

    const local = matchIntentLocally({ text, candidates, hints });
    const [score, strictness] = [percent(local.confidence), percent(threshold)];
    if (judgeLocalMatch(local, threshold).localHit) {
      // The assertion relies on a local hit naming one of the candidates that were passed in.
      const option = candidates.find(({ id }) => id === local.optionId)!;
      const basis = translate(
        'play_log.judged_here_confidence',
        '执行方: 本地算法 ({via})，置信度: {score} (>= 严格度: {strictness})',
        { via: local.via, score, strictness },
      );
      pushLog(
        'info',
        translate(
          'play_log.answer_understood_chooses',
          '[意图识别] 【本地规则匹配成功】{basis}，直接选中分支: "{text}"',
          { basis, text: option.text },
        ),
      );
      return answer(option.id, text);
    }
    // This only chooses the explanation for the log. A tie and a score that is too low both go on
    // to the model.
    const isTie = isAmbiguous(local, threshold) && local.confidence >= MIN_USABLE_SCORE;
    const doubt = isTie
      ? translate(
          'play_log.several_options_fit',
          '本地规则发现多分支歧义（最高分: {score}，次高分: {value}），转入云端意图模型进行语义消歧...',
          { score, value: percent(local.runnerUp) },
        )
      : translate(
          'play_log.no_option_fits',
          '本地规则未达标（最高得分: {score} < 严格度: {strictness}），转入云端意图模型分析语义...',
          { score, strictness },
        );
    pushLog('info', translate('play_log.answer', '[意图识别] {doubt}', { doubt }));
    // Over the limit, the viewer still gets an answer, from the fallback.
    if (!this.#mayPay()) return this.executeFallback(question, answer);

    const prompt = interaction.choicePrompt;
    const result = await matchIntentRemotely({ input: text, candidates, hints, prompt, variables });
    const { option, level, line } = judgeRemoteAnswer(textJudge(translate), question, result);
    pushLog(level, line);
    if (option) answer(option.id, text);
    else this.executeFallback(question, answer);
  }

  /**
   * A recording has no local matching, so each one that has candidates needs a place within the
   * limit. That is checked before the upload, so a refused answer uploads nothing.
   */
  async #answerRecording(turn: Turn, audio: Blob): Promise<void> {
    const { question } = turn;
    const { candidates, hints, variables, interaction } = question;
    const answer = this.#answerFor(turn);
    if (!candidates.length) return answer('', '');
    if (!this.#mayPay()) return this.executeFallback(question, answer);
    const size = (audio.size / 1024).toFixed(1);
    const plan = translate(
      'play_log.sending_cloud_model',
      '客户端直传 OSS 并发起 Qwen3.8-Omni-Flash 全模态意图识别...',
    );
    pushLog(
      'info',
      translate('play_log.speech_recorded_kb', '[语音交互] 录音结束（音频大小: {size} KB），{plan}', { size, plan }),
    );

    const upload = await uploadAudioBlobToOss(audio);
    if (!upload.success || !upload.fileUrl) {
      // An upload can report success and still bring no address; the log then gives an unknown
      // error as the reason.
      const reason = upload.success ? translate('play_log.unknown_error', '未知异常') : upload.error;
      pushLog(
        'warn',
        translate('play_log.speech_recording_couldnt', '[语音交互] 音频上传 OSS 失败（原因: {reason}），转入保底分支', {
          reason,
        }),
      );
      return this.executeFallback(question, answer);
    }
    const { fileUrl: audioUrl, format } = upload;
    // Started after the upload, so the latency covers only the model's request.
    const began = performance.now();
    const prompt = interaction.choicePrompt;
    const result = await matchVoiceIntentRemotely({ audioUrl, format, candidates, hints, prompt, variables });
    const latencyMs = Math.round(performance.now() - began);
    const { transcription } = result;
    if (transcription)
      pushLog('info', translate('play_log.speech_heard', '[语音转写] 玩家语音: "{transcription}"', { transcription }));
    // Filed before the verdict, so failed requests and refused answers leave a record too.
    this.#fileRecord(question, audio, { ossUrl: audioUrl, format, latencyMs }, result);

    const { option, level, line } = judgeRemoteAnswer(voiceJudge(translate), question, result);
    pushLog(level, line);
    // If the model chose an option but returned no transcription, the option's own text stands for
    // what the viewer said.
    if (option) answer(option.id, transcription || option.text);
    else this.executeFallback(question, answer);
  }

  /**
   * The candidates and variables are those the question was asked with, while the snapshot and
   * project are looked up now.
   */
  #fileRecord(
    { interaction, candidates, hints, variables }: SpokenQuestion,
    recording: Blob,
    call: { ossUrl: string; format: string; latencyMs: number },
    { failure, message, modelKey, ...aiResult }: RemoteVoiceIntentResult,
  ): void {
    const { snapshot, projectRoot } = this.#look();
    const { id: nodeId, label, choicePrompt: prompt } = interaction;
    const title = label
      ? translate('play_log.interaction_2', '试玩交互: {label}', { label })
      : translate('play_log.interaction_3', '试玩交互节点');
    // Not awaited, so saving doesn't hold up the story's answer.
    void saveVoiceDebugRecord({
      projectRoot,
      recording,
      ...call,
      source: { type: 'simulator', title, nodeId, nodeTitle: label || nodeId },
      aiContext: {
        modelKey,
        prompt,
        variables: resolveHumanReadableVariables(variables, snapshot),
        candidates: candidates.map((option) => ({ ...option, intentHints: hints[option.id] })),
      },
      aiResult: {
        status: failure ? 'failed' : 'success',
        transcription: aiResult.transcription,
        matchedOptionId: aiResult.optionId,
        confidence: aiResult.confidence,
        reason: aiResult.reason,
        hallucinated: aiResult.hallucinated,
        errorMessage: message,
        rawResponse: aiResult.rawResponse,
      },
    });
  }

  /** Takes the fallback branch, or a random one, when no option was found for the answer, so that the story goes on. */
  executeFallback({ candidates, fallbackOptionId }: SpokenQuestion, answer: Answer): void {
    // The author's fallback counts only if it is among the candidates. One whose conditions aren't
    // met now is passed over for a random choice.
    const preset = candidates.find(({ id }) => id === fallbackOptionId);
    // With three candidates the index is 0, 1 or 2. An empty list gives undefined, and then
    // nothing is answered.
    const option = preset ?? candidates[Math.floor(Math.random() * candidates.length)];
    if (!option) return;
    const how = preset
      ? translate('play_log.nothing_fits_so', '【预设保底决断】无置信意图，执行作者配置的兜底分支')
      : translate('play_log.nothing_fits_so_option', '【系统随机决断】无置信意图，从可用分支中随机选取推进');
    pushLog(
      'warn',
      translate('play_log.answer_option', '[意图识别] {how}: "{text}" (分支ID: {id})', {
        how,
        text: option.text,
        id: option.id,
      }),
    );
    // The story receives the option's own text here, not the viewer's words.
    answer(option.id, option.text);
  }
}
