/*
 * Each listing of the devices, whether at mount, on a system change or on request, goes through
 * `adopt`, which replaces the list and settles the selection against it. A changed selection is
 * then stored and, with prewarming, opened. Once a stream is there the list is read again; that
 * ends by itself, since an unchanged selection doesn't run the effect again.
 */
import { useCallback, useEffect, useState } from 'react';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import {
  type AudioInputDevice,
  enumerateAudioInputDevices,
  getStoredMicrophoneId,
  isAudioLoopbackDevice,
  pickBestDefaultMicrophone,
  setStoredMicrophoneId,
} from './microphones.ts';
import { isStreamLive, openMicrophone, prewarmMicrophone } from './microphoneStream.ts';

/** The microphones to choose from, and the chosen one. With `shouldPrewarm` that one is opened ahead of time. */
export function useMicrophoneDevices(shouldPrewarm = false) {
  const [devices, setDevices] = useState<AudioInputDevice[]>([]);
  const [selectedDeviceId, setSelected] = useState(() => getStoredMicrophoneId() ?? '');
  const isPrewarmed = isStreamLive(useSignalStore(openMicrophone)?.stream);

  const adopt = useCallback((listed: AudioInputDevice[]) => {
    setDevices(listed);
    // The updater form compares with the selection at that moment, so a listing that arrives late
    // doesn't bring back an older choice. A missing or loopback device gives way to the likeliest
    // one.
    setSelected((selected) => {
      const wanted = selected || getStoredMicrophoneId();
      const isUsable = listed.some((device) => device.deviceId === wanted && !isAudioLoopbackDevice(device));
      return isUsable && wanted ? wanted : pickBestDefaultMicrophone(listed);
    });
  }, []);
  const refreshDevices = useCallback(() => enumerateAudioInputDevices().then(adopt), [adopt]);

  useEffect(() => {
    const refresh = () => void enumerateAudioInputDevices().then(adopt);
    refresh();
    const { mediaDevices } = navigator;
    mediaDevices?.addEventListener('devicechange', refresh);
    return () => mediaDevices?.removeEventListener('devicechange', refresh);
  }, [adopt]);

  useEffect(() => {
    // An empty list makes the selection empty. The stored id is then left alone, so the choice can
    // return with the device.
    if (selectedDeviceId) setStoredMicrophoneId(selectedDeviceId);
    // Lists the devices again, since their names are known only once the page may record.
    if (shouldPrewarm) void prewarmMicrophone(selectedDeviceId).then((stream) => stream && refreshDevices());
  }, [shouldPrewarm, selectedDeviceId, refreshDevices]);

  const setSelectedDeviceId = useCallback(
    async (deviceId: string) => {
      setSelected(deviceId);
      setStoredMicrophoneId(deviceId);
      await prewarmMicrophone(deviceId);
      await refreshDevices();
    },
    [refreshDevices],
  );
  return { devices, selectedDeviceId, setSelectedDeviceId, isPrewarmed, refreshDevices };
}
