// The page's one open microphone. It can be opened ahead of time, so that the first word isn't lost.
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { getStoredMicrophoneId } from './microphones.ts';

/** Null stands for the system's default microphone. */
type DeviceId = string | null;

interface OpenMicrophone {
  stream: MediaStream;
  deviceId: DeviceId;
}

/** The open microphone. When code stops its tracks this isn't updated, so check the stream with `isStreamLive`. */
export const openMicrophone = createSignalStore<OpenMicrophone | null>(null);

let opening: { stream: Promise<MediaStream | null>; isWanted: boolean } | null = null;

export const isStreamLive = (stream: MediaStream | null | undefined): stream is MediaStream =>
  Boolean(stream?.active && stream.getAudioTracks().some(({ readyState }) => readyState === 'live'));

const stop = (stream: MediaStream) => stream.getTracks().forEach((track) => track.stop());

/** Ids that stand for whichever device the system has chosen. */
const SYSTEM_CHOICES = ['default', 'communications'];

function capture(deviceId: DeviceId, isRequired: boolean): Promise<MediaStream> {
  const audio: MediaTrackConstraints = {
    channelCount: 1,
    echoCancellation: false,
    noiseSuppression: false,
    autoGainControl: true,
  };
  if (deviceId) audio.deviceId = isRequired ? { exact: deviceId } : { ideal: deviceId };
  return navigator.mediaDevices.getUserMedia({ audio });
}

async function open(deviceId: DeviceId): Promise<MediaStream> {
  const isRequired = deviceId !== null && !SYSTEM_CHOICES.includes(deviceId);
  try {
    return await capture(deviceId, isRequired);
  } catch (error) {
    if (isRequired) return capture(deviceId, false);
    throw error;
  }
}

/** Opens the microphone, or gives the one that is open. Null when there is none or the author refuses. */
export async function prewarmMicrophone(preferredDeviceId?: string): Promise<MediaStream | null> {
  if (!navigator.mediaDevices?.getUserMedia) return null;
  const deviceId = preferredDeviceId?.trim() || getStoredMicrophoneId();
  const current = openMicrophone.get();
  if (isStreamLive(current?.stream) && current?.deviceId === deviceId) return current.stream;
  if (opening) {
    opening.isWanted = true;
    return opening.stream;
  }
  releaseMicrophone();
  const request = { isWanted: true, stream: open(deviceId).catch(() => null) };
  opening = request;
  request.stream = request.stream.then((stream) => {
    opening = null;
    if (!stream) return null;
    // The microphone was released while it was still being opened.
    if (!request.isWanted) {
      stop(stream);
      return null;
    }
    openMicrophone.set({ stream, deviceId });
    stream.getAudioTracks()[0]?.addEventListener('ended', () => {
      openMicrophone.set((open) => (open?.stream === stream ? null : open));
    });
    return stream;
  });
  return request.stream;
}

/** The open microphone, unless another one is wanted. */
export function getPrewarmedMicrophoneStream(preferredDeviceId?: string): MediaStream | null {
  const current = openMicrophone.get();
  if (!current || !isStreamLive(current.stream)) return null;
  const wanted = preferredDeviceId?.trim();
  return wanted && current.deviceId && current.deviceId !== wanted ? null : current.stream;
}

/** Closes the microphone, also one that is just being opened. */
export function releaseMicrophone(): void {
  if (opening) opening.isWanted = false;
  const current = openMicrophone.get();
  if (current) stop(current.stream);
  openMicrophone.set(null);
}
