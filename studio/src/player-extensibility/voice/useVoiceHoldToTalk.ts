/*
 * Turns a press on a button into a recording that is handed over, refused or dropped. Pointer down
 * puts a `Press` into `held`, listens on the window and then gets the microphone, which may take
 * longer than the press itself. After that wait, `held` tells whether the press still counts.
 * Whatever ends the press goes through `finish`, which takes it out of `held` first, so a press is
 * finished only once.
 */
import { type PointerEvent, useCallback, useEffect, useRef, useState } from 'react';
import { rectContains } from '#core';
import { useLatest } from '#studio/components/useLatest.ts';
import { translate } from '#studio/i18n/language.tsx';
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { getPrewarmedMicrophoneStream, prewarmMicrophone, releaseMicrophone } from './microphoneStream.ts';
import { recordVoice, SILENT_LEVELS, type VoiceRecording } from './recording.ts';
import { errorText } from '#studio/platform/errorText.ts';

export interface VoiceHoldToTalkOptions {
  /** A shorter press is refused. */
  minDurationMs?: number;
  onRecordEnd?: (recording: Blob) => void;
  /** Gets the reason when a press was too short, or the microphone couldn't record. */
  onRefused?: (reason: string) => void;
  deviceId?: string;
}

/** One press of the button. Has no `recording` if the microphone opens after the release. */
interface Press {
  startedAt: number;
  isOutside: boolean;
  listening: AbortController;
  recording?: VoiceRecording;
}

/** Records while a button is held. Letting go outside the button discards the recording. */
export function useVoiceHoldToTalk({ minDurationMs = 300, deviceId, ...listeners }: VoiceHoldToTalkOptions) {
  const [state, setState] = useState<'idle' | 'recording'>('idle');
  const [isWillCancel, setIsWillCancel] = useState(false);
  const [audioLevels, setAudioLevels] = useState(SILENT_LEVELS);
  const latest = useLatest({ minDurationMs, ...listeners });
  const held = useRef<Press>(null);
  /** True from the first press until the button is unmounted. */
  const usesMicrophone = useRef(false);

  // Takes the press out and resets the button. A second call gets null, as when the window loses
  // focus after the pointer was let go. The abort removes the four window listeners together.
  const release = useCallback((): Press | null => {
    const press = held.current;
    held.current = null;
    press?.listening.abort();
    setState('idle');
    setIsWillCancel(false);
    return press;
  }, []);
  const refuse = useCallback(
    (reason: string) => {
      pushLog('warn', translate('play_log.speech_refused', '[语音交互] {reason}', { reason }));
      latest.current.onRefused?.(reason);
    },
    [latest],
  );
  const finish = useCallback(
    async (isCancelled: boolean) => {
      const press = release();
      if (!press) return;
      // Measured before the recorder is awaited, so the time it takes to deliver its last chunk
      // doesn't count.
      const heldMs = Math.round(performance.now() - press.startedAt);
      const recording = await press.recording?.finish();
      const { minDurationMs: needed, onRecordEnd: handOver } = latest.current;
      // Cancelling comes before the length: a press of 100 ms that ends outside is dropped without
      // a call to `onRefused`. A long enough press without a recording ends silently.
      if (isCancelled)
        pushLog('info', translate('play_log.speech_dropped', '[语音交互] 玩家拖离按钮或失焦取消了本次录音'));
      else if (heldMs < needed)
        refuse(
          translate('inspector.intent.press_short', '按压时间过短（{held}ms < {needed}ms），已忽略本次输入', {
            held: heldMs,
            needed,
          }),
        );
      else if (recording) handOver?.(recording);
    },
    [latest, release, refuse],
  );

  const handlePointerDown = async (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || held.current) return;
    // Read before the first await, since React keeps `currentTarget` only while the event is
    // handled. The rectangle stays that of the press's start, even if a new label resizes the
    // button.
    const button = event.currentTarget;
    const rect = button.getBoundingClientRect();
    const press: Press = { startedAt: performance.now(), isOutside: false, listening: new AbortController() };
    held.current = press;
    setState('recording');

    // Listens on the button's own window, which may be a pop-out, so that the release is noticed anywhere in it.
    const view = button.ownerDocument.defaultView ?? window;
    const options = { capture: true, signal: press.listening.signal };
    const follow = ({ clientX, clientY }: MouseEvent) => {
      press.isOutside = rectContains(rect, clientX, clientY) === false;
      setIsWillCancel(press.isOutside);
    };
    view.addEventListener('pointermove', follow, options);
    view.addEventListener('pointerup', () => void finish(press.isOutside), options);
    view.addEventListener('pointercancel', () => void finish(true), options);
    // Capturing also brings the blur of elements inside the page here; only that of the window
    // itself cancels.
    view.addEventListener('blur', ({ target }) => target === view && void finish(true), options);

    // Set before the wait, so that an unmount also releases a microphone that is still being
    // opened.
    usesMicrophone.current = true;
    const stream = getPrewarmedMicrophoneStream() ?? (await prewarmMicrophone(deviceId));
    if (!stream) {
      // After an unmount there is nobody left to tell. A newer press, if there is one, isn't ended
      // by this one's failure.
      if (!usesMicrophone.current) return;
      if (held.current === press) release();
      return refuse(translate('inspector.intent.no_microphone', '无法获取麦克风音频流，请检查系统或浏览器麦克风权限'));
    }
    if (held.current !== press) return;
    try {
      press.recording = recordVoice(stream, setAudioLevels);
    } catch (error) {
      // Removes the listeners, so that letting go later doesn't report the same press again.
      release();
      refuse(translate('inspector.intent.no_recorder', '启动录音器失败: {reason}', { reason: errorText(error) }));
    }
  };

  useEffect(
    () => () => {
      // `finish` runs at once up to its first await, so the recorder is told to stop before the
      // tracks are. This cleanup would also run if `finish` changed, which is why it reads the
      // options through `latest`.
      void finish(true);
      if (usesMicrophone.current) releaseMicrophone();
      usesMicrophone.current = false;
    },
    [finish],
  );
  return { state, isWillCancel, audioLevels, handlePointerDown, reset: () => void finish(true) };
}
