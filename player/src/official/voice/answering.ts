import { shallowReactive } from 'vue';
import type { PlaySession } from '../../play/playSession.ts';
import { type Hearing, type Listener, pageListener, studioListener, type Trouble, type Verdict } from './listeners.ts';
import type { VoiceSettings } from './settings.ts';

/** How long to wait for a verdict on the answer, or for a finger to be lifted. Neither is certain to happen. */
const PATIENCE_MS = 60_000;
/** A shorter press is a tap, not a sentence. */
const SHORTEST_SPEECH_MS = 300;
const SILENT = [0, 0, 0, 0, 0];

export interface AnsweringState {
  step: 'idle' | 'typing' | 'recording' | 'judging';
  levels: number[];
  trouble: Trouble | undefined;
  /** Shows the hidden options, after a failed answer or because the viewer has asked for them. */
  showsOptions: boolean;
  canSpeak: boolean;
}

/**
 * Takes a spoken or typed answer, then the exit it means. Without a session, as in the studio's previews, the input
 * only shows how it looks.
 */
export class Answering {
  readonly state: AnsweringState;
  readonly #session: PlaySession | undefined;
  readonly #settings: () => VoiceSettings;
  readonly #listener: Listener | undefined;
  #hearing: AbortController | undefined;
  #patience: ReturnType<typeof setTimeout> | undefined;
  #recording: { since: number; finish(): void } | undefined;

  constructor(session: PlaySession | undefined, settings: () => VoiceSettings) {
    this.#session = session;
    this.#settings = settings;
    const studio = session?.studioVoice;
    this.#listener = session && (studio ? studioListener(studio, session) : pageListener(session, settings));
    const canSpeak = !session || session.isTrial || session.canHear;
    this.state = shallowReactive({ step: 'idle', levels: SILENT, trouble: undefined, showsOptions: false, canSpeak });
  }

  type(): void {
    this.#begin('typing');
  }

  send(text: string): void {
    if (!text.trim()) return;
    const hearing = this.#hear('judging');
    if (hearing) this.#listener?.read(text.trim(), hearing);
  }

  startSpeaking(): void {
    if (!this.state.canSpeak || this.state.step === 'recording') return;
    const hearing = this.#hear('recording');
    const finish = hearing && this.#listener?.record(hearing);
    this.#recording = finish && { since: Date.now(), finish };
  }

  stopSpeaking(): void {
    const recording = this.#recording;
    if (this.state.step !== 'recording') return;
    if (!recording || Date.now() - recording.since < SHORTEST_SPEECH_MS) return this.#fail('silence');
    this.state.step = 'judging';
    this.#wait();
    recording.finish();
  }

  cancel(): void {
    if (this.state.step !== 'idle') this.#begin('idle');
  }

  #begin(step: AnsweringState['step']): void {
    clearTimeout(this.#patience);
    this.#hearing?.abort();
    this.#hearing = undefined;
    this.#recording = undefined;
    Object.assign(this.state, { step, levels: SILENT, trouble: undefined });
    this.#session?.listen(step === 'idle' ? undefined : this.#settings().freezeMode);
  }

  /** Begins to take an answer. Undefined when the moment for it has passed. */
  #hear(step: 'recording' | 'judging'): Hearing | undefined {
    const runner = this.#session?.runner;
    if (runner && runner.playbackState !== 'waiting_interaction') return undefined;
    this.#begin(step);
    this.#wait();
    const { signal } = (this.#hearing = new AbortController());
    const asked = runner?.execution?.nodeExecutionId;
    return {
      signal,
      onLevels: (levels) => (this.state.levels = levels),
      onVerdict: (verdict) => {
        if (signal.aborted) return;
        if (runner?.execution?.nodeExecutionId === asked) this.#follow(verdict);
        else this.cancel();
      },
    };
  }

  #wait(): void {
    clearTimeout(this.#patience);
    this.#patience = setTimeout(() => {
      if (this.state.step === 'recording') this.stopSpeaking();
      else this.#fail('timeout');
    }, PATIENCE_MS);
  }

  #follow(verdict: Verdict): void {
    if ('trouble' in verdict) return this.#fail(verdict.trouble);
    this.cancel();
    const session = this.#session!;
    if (!session.takeExit(verdict.optionId, 'voice') && !session.runner.lock) this.#fail('unclear');
  }

  #fail(trouble: Trouble): void {
    this.cancel();
    this.state.trouble = trouble;
    if (trouble !== 'silence') this.state.showsOptions = true;
    if (trouble === 'credits') this.state.canSpeak = false;
  }
}
