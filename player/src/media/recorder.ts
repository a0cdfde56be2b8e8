import { voiceBandLevels } from '#core';

export interface Recording {
  blob: Blob;
  mimeType?: string;
}

export type RecordingPermission = PermissionState | 'unsupported';

const LEVELS_MS = 50;
const FORMATS = ['audio/webm;codecs=opus', 'audio/webm', 'audio/mp4'];

/** Records the viewer's microphone, which is open only during a recording. */
export class Recorder {
  /** Empty: the system's default microphone. */
  deviceId = '';
  readonly #onWarning: (message: string) => void;
  readonly #listeners = new Set<(levels: number[]) => void>();
  #finish: (() => Promise<Blob>) | undefined;
  #turn = 0;

  constructor(onWarning: (message: string) => void) {
    this.#onWarning = onWarning;
  }

  /** Whether this page can record. Browsers offer the microphone only in secure contexts. */
  get isSupported(): boolean {
    return typeof MediaRecorder !== 'undefined' && navigator.mediaDevices !== undefined;
  }

  async permission(): Promise<RecordingPermission> {
    if (!this.isSupported) return 'unsupported';
    try {
      return (await navigator.permissions.query({ name: 'microphone' })).state;
    } catch {
      // Some web views can't query the microphone's permission.
      return 'prompt';
    }
  }

  /** False: no microphone, no permission, or stopped before it was open. */
  async start(): Promise<boolean> {
    this.cancel();
    const turn = this.#turn;
    let stream: MediaStream | undefined;
    try {
      stream = await navigator.mediaDevices.getUserMedia({ audio: this.deviceId ? { deviceId: this.deviceId } : true });
      if (turn === this.#turn) {
        this.#finish = this.#record(stream);
        return true;
      }
    } catch (error) {
      this.#onWarning(`无法录音：${(error as Error).message}`);
    }
    if (stream) close(stream);
    return false;
  }

  #record(stream: MediaStream): () => Promise<Blob> {
    const recorder = new MediaRecorder(stream, { mimeType: FORMATS.find((one) => MediaRecorder.isTypeSupported(one)) });
    // Without a time slice, the whole recording comes as one event at its end, also if the microphone was unplugged
    // before.
    const recorded = new Promise<Blob>((resolve) => {
      recorder.addEventListener('dataavailable', ({ data }) => resolve(data));
    });
    recorder.start();
    const stopMeter = this.#meter(stream);
    return () => {
      stopMeter();
      recorder.stop();
      close(stream);
      return recorded;
    };
  }

  #meter(stream: MediaStream): () => void {
    const context = new AudioContext();
    const analyser = new AnalyserNode(context, { fftSize: 64, smoothingTimeConstant: 0.45 });
    const spectrum = new Uint8Array(analyser.frequencyBinCount);
    context.createMediaStreamSource(stream).connect(analyser);
    const timer = setInterval(() => {
      analyser.getByteFrequencyData(spectrum);
      for (const tell of this.#listeners) tell(voiceBandLevels(spectrum));
    }, LEVELS_MS);
    return () => {
      clearInterval(timer);
      void context.close();
    };
  }

  /** Null when nothing was recorded. */
  async stop(): Promise<Recording | null> {
    const finish = this.#finish;
    this.#finish = undefined;
    this.#turn++;
    const blob = await finish?.();
    return blob?.size ? { blob, mimeType: blob.type } : null;
  }

  cancel(): void {
    void this.stop();
  }

  /** Reports the levels of a meter's five bars, from 0 to 1, during a recording. */
  onLevels(listener: (levels: number[]) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }
}

function close(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}
