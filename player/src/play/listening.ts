import type { SimulatorCommand, StudioVoiceAction } from '#core';

/**
 * What the story does while the viewer speaks or types. "smart": the countdown stops and the sound gets quieter;
 * "freeze": countdown, picture and sound stop; "none": everything goes on.
 */
export type ListeningMode = 'smart' | 'freeze' | 'none';

export type StudioVoiceMessage = Extract<SimulatorCommand, { type: 'RESOLVE_VOICE_INTENT' | 'SET_VOICE_AUDIO_LEVELS' }>;

/** In its simulator the studio records and judges the viewer's answers. */
export interface StudioVoice {
  send(action: StudioVoiceAction): void;
  listen(listener: (message: StudioVoiceMessage) => void): () => void;
}
