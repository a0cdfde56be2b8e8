// Lists the microphones, stores the chosen one, and finds the likeliest.
import { translate } from '#studio/i18n/language.tsx';
import { readStoredText } from '#studio/platform/storedText.ts';

const PREFERRED_MIC_KEY = 'vantoro_preferred_microphone_id';

export const getStoredMicrophoneId = (): string | null => readStoredText(PREFERRED_MIC_KEY) || null;

export function setStoredMicrophoneId(deviceId: string | null | undefined): void {
  try {
    if (deviceId) localStorage.setItem(PREFERRED_MIC_KEY, deviceId);
    else localStorage.removeItem(PREFERRED_MIC_KEY);
  } catch {
    // Blocked or full storage: the choice isn't remembered.
  }
}

export type AudioInputDevice = Pick<MediaDeviceInfo, 'deviceId' | 'label' | 'groupId'>;

const LOOPBACK_WORDS = [
  'output',
  '输出',
  '扬声器',
  'speaker',
  '立体声混音',
  'stereo mix',
  'what u hear',
  'wave out',
  'loopback',
  'cable',
  'virtual',
];
const MICROPHONE_WORDS = ['麦克风', 'mic', '话筒', '耳机', 'headset'];

const hasWord = ({ label }: { label: string }, words: readonly string[]) =>
  words.some((word) => label.toLowerCase().includes(word));

/** Whether a device records what the computer plays instead of what the author says. */
export const isAudioLoopbackDevice = (device: { label: string }): boolean => hasWord(device, LOOPBACK_WORDS);

/** Lists the recording devices, microphones first. Until the page may record, the browser doesn't give their names. */
export async function enumerateAudioInputDevices(): Promise<AudioInputDevice[]> {
  try {
    const devices = await navigator.mediaDevices.enumerateDevices();
    const inputs = devices
      .filter(({ kind }) => kind === 'audioinput')
      .map(({ deviceId, groupId, label }, index) => ({
        deviceId,
        groupId,
        label:
          label.trim() ||
          (index === 0
            ? translate('inspector.intent.default_microphone', '默认麦克风')
            : translate('inspector.intent.other_microphone', '麦克风 {number}', { number: index + 1 })),
      }));
    return inputs.toSorted((a, b) => Number(isAudioLoopbackDevice(a)) - Number(isAudioLoopbackDevice(b)));
  } catch {
    return [];
  }
}

/** Gives the id of the likeliest microphone, or an empty text when there is no device. */
export function pickBestDefaultMicrophone(devices: readonly AudioInputDevice[]): string {
  const physical = devices.filter((device) => !isAudioLoopbackDevice(device));
  const best = physical.find((device) => hasWord(device, MICROPHONE_WORDS)) ?? physical[0] ?? devices[0];
  return best?.deviceId ?? '';
}
