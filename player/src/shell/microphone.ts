import type { PloqMain } from '#schema';
import { isInStudio } from './studioMode.ts';

/**
 * Whether the loading screen may ask for the microphone. In the studio it doesn't: the studio itself records answers.
 */
export function needsMicrophone({ permissions, meta }: PloqMain): boolean {
  return !isInStudio && [...permissions, ...meta.permissions].includes('record');
}

/** Asks for the microphone. After a refusal the story goes on without it. */
export async function askForMicrophone(): Promise<void> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    for (const track of stream.getTracks()) track.stop();
  } catch (error) {
    console.warn('没有麦克风权限', error);
  }
}
