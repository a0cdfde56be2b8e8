export * from './microphones.ts';
export * from './microphoneStream.ts';
export * from './useMicrophoneDevices.ts';
export * from './recording.ts';
export * from './useVoiceHoldToTalk.ts';
export * from './debugRecords.ts';
export * from './voiceUse.ts';
