import { createVoiceLevelDisplay, voiceBandLevels } from '#core';

export interface VoiceRecording {
  /** Null when nothing was recorded. */
  finish: () => Promise<Blob | null>;
}

export const SILENT_LEVELS: readonly number[] = [0, 0, 0, 0, 0];

const CHUNK_MS = 100;
const FORMATS = ['audio/webm;codecs=opus', 'audio/webm', 'audio/mp4'];

/** Records until `finish` is called. With every frame `onLevels` gets the heights of five level bars. */
export function recordVoice(stream: MediaStream, onLevels: (levels: readonly number[]) => void): VoiceRecording {
  const chunks: Blob[] = [];
  const recorder = new MediaRecorder(stream, {
    mimeType: FORMATS.find((format) => MediaRecorder.isTypeSupported(format)),
  });
  recorder.addEventListener('dataavailable', ({ data }) => {
    if (data.size > 0) chunks.push(data);
  });
  const stopped = new Promise<void>((resolve) => recorder.addEventListener('stop', () => resolve(), { once: true }));
  recorder.start(CHUNK_MS);
  const stopLevels = showLevels(stream, onLevels);
  return {
    async finish() {
      stopLevels();
      // Waits for the stop event, since the recorder delivers its last chunk just before.
      if (recorder.state !== 'inactive') recorder.stop();
      await stopped;
      return chunks.length ? new Blob(chunks, { type: recorder.mimeType || 'audio/webm' }) : null;
    },
  };
}

function showLevels(stream: MediaStream, onLevels: (levels: readonly number[]) => void): () => void {
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: 64, smoothingTimeConstant: 0.45 });
  context.createMediaStreamSource(stream).connect(analyser);
  // After a short press the context may be closed before it runs, which rejects this call.
  context.resume().catch(() => undefined);

  const spectrum = new Uint8Array(analyser.frequencyBinCount);
  const display = createVoiceLevelDisplay();
  let frame = 0;
  const measure = () => {
    analyser.getByteFrequencyData(spectrum);
    onLevels(display.push(voiceBandLevels(spectrum)));
    frame = requestAnimationFrame(measure);
  };
  measure();
  return () => {
    cancelAnimationFrame(frame);
    onLevels(SILENT_LEVELS);
    void context.close();
  };
}
