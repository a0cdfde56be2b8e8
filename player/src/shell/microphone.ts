import type { PloqMain } from '#schema';
import { isInStudio } from './studioMode.ts';

/** In the studio, the studio itself records. */
export function needsMicrophone({ permissions, meta }: PloqMain): boolean {
  return !isInStudio && [...permissions, ...meta.permissions].includes('record');
}

/** Lets the browser ask the player once; a refusal is an answer too, the story goes on without. */
export async function askForMicrophone(): Promise<void> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    for (const track of stream.getTracks()) track.stop();
  } catch (error) {
    console.warn('没有麦克风权限', error);
  }
}
