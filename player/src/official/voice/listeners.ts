/**
 * Records the viewer's answer and finds the choice that it means. In the simulator the studio does both, elsewhere the
 * page does.
 */
import {
  createVoiceLevelDisplay,
  judgeLocalMatch,
  matchIntentLocally,
  type StudioVoiceAction,
  type StudioVoiceToken,
} from '#core';
import type { IntentRequest, IntentResult } from '../../host/intentService.ts';
import type { StudioVoice } from '../../play/listening.ts';
import type { PlaySession } from '../../play/playSession.ts';
import type { VoiceSettings } from './settings.ts';

/**
 * `microphone` means that the recording didn't start, `silence` that it ended without audio, and
 * `unclear` that no option was found. The others come from the intent service.
 */
export type Trouble = NonNullable<IntentResult['failure']> | 'microphone' | 'silence' | 'unclear';
export type Verdict = { optionId: string } | { trouble: Trouble };

export interface Hearing {
  /** Ends the recording or the judging at any point, without a verdict. */
  signal: AbortSignal;
  onLevels: (levels: number[]) => void;
  onVerdict: (verdict: Verdict) => void;
}

export interface Listener {
  read(text: string, hearing: Hearing): void;
  /** Starts to record. The returned function ends the recording and has it judged. */
  record(hearing: Hearing): () => void;
}

/**
 * Each hearing subscribes once through `begin`, and the function it returns sends every command
 * under the same token. The subscription outlasts the verdict and ends only when the signal
 * aborts. `runner.execution` must be set when a hearing begins.
 */
export function studioListener(studio: StudioVoice, { runner }: Pick<PlaySession, 'runner'>): Listener {
  function begin({ signal, onLevels, onVerdict }: Hearing) {
    const token: StudioVoiceToken = { ownerId: crypto.randomUUID(), execution: runner.execution! };
    const send = (action: Pick<StudioVoiceAction, 'type' | 'text'>) =>
      studio.send({ ...action, token, interactionId: token.execution.nodeId });
    let isAnswered = false;
    const stop = studio.listen((message) => {
      // Levels are passed on before the token is compared, so that comparison filters only the
      // verdicts.
      if (message.type === 'SET_VOICE_AUDIO_LEVELS') return onLevels(message.levels);
      if (message.token.ownerId !== token.ownerId) return;
      // Set before the verdict goes out: if its receiver aborts the signal at once, no needless
      // CANCEL_RECORD follows.
      isAnswered = true;
      onVerdict(message.optionId ? { optionId: message.optionId } : { trouble: 'unclear' });
    });
    signal.addEventListener('abort', () => {
      stop();
      if (!isAnswered) send({ type: 'CANCEL_RECORD' });
    });
    return send;
  }
  return {
    read: (text, hearing) => begin(hearing)({ type: 'SUBMIT_TEXT', text }),
    record(hearing) {
      const send = begin(hearing);
      send({ type: 'START_RECORD' });
      return () => send({ type: 'STOP_RECORD' });
    },
  };
}

type Page = Pick<PlaySession, 'runner' | 'recorder' | 'askIntent' | 'hasIntentService'>;

/**
 * `settings` is a function, so each judgement reads the values of that moment.
 */
export function pageListener(page: Page, settings: () => VoiceSettings): Listener {
  const { runner, recorder } = page;

  // Tries the cheapest way first: a local match needs no request. Without an intent service the
  // fallback option decides, otherwise the service does. A recording has no text, so it is matched
  // locally as an empty string.
  async function judge(answer: Pick<IntentRequest, 'text' | 'audio'>, signal: AbortSignal): Promise<Verdict> {
    const { hints, threshold, fallbackOptionId } = settings();
    const candidates = runner.options.filter(({ enabled }) => enabled);
    const local = matchIntentLocally({ text: answer.text ?? '', candidates, hints });
    if (judgeLocalMatch(local, threshold).localHit) return { optionId: local.optionId! };

    // Searched among the enabled options only, so a disabled fallback counts as none.
    const fallback = candidates.find(({ id }) => id === fallbackOptionId);
    if (!page.hasIntentService) return fallback ? { optionId: fallback.id } : { trouble: 'unclear' };
    const prompt = runner.view?.kind === 'interaction' ? runner.view.node.interaction.choicePrompt : '';
    const variables = Object.fromEntries(runner.variables);
    const remote = await page.askIntent({ ...answer, candidates, hints, prompt, variables, signal });
    // After a failure the viewer chooses by hand, instead of getting the fallback or a random option.
    if (remote.failure) return { trouble: remote.failure };
    // The threshold itself is enough: at 0.5, a confidence of 0.5 is accepted and 0.49 is not.
    if (remote.optionId !== null && remote.confidence >= threshold) return { optionId: remote.optionId };
    // With three candidates, a random 0.7 gives index 2. With none, the index is 0 and finds
    // nothing, which leads to `unclear`.
    const chosen = fallback ?? candidates[Math.floor(Math.random() * candidates.length)];
    return chosen ? { optionId: chosen.id } : { trouble: 'unclear' };
  }

  return {
    read: (text, { signal, onVerdict }) => void judge({ text }, signal).then(onVerdict),
    record({ signal, onLevels, onVerdict }) {
      const display = createVoiceLevelDisplay();
      const stopLevels = recorder.onLevels((levels) => onLevels(display.push(levels)));
      let isReleased = false;
      signal.addEventListener('abort', () => {
        stopLevels();
        recorder.cancel();
      });
      // Once the recording is released, the verdict comes from `stop()` below. A failed start then
      // stays silent, or the viewer would get two verdicts.
      void recorder.start().then((isOn) => isOn || isReleased || onVerdict({ trouble: 'microphone' }));
      return () => {
        isReleased = true;
        void recorder
          .stop()
          .then(async (audio) => onVerdict(audio ? await judge({ audio }, signal) : { trouble: 'silence' }));
      };
    },
  };
}
