import { findAssetAddress } from '#schema';
import { FilmScreen } from '../media/filmScreen.ts';
import { Mixer } from '../media/mixer.ts';
import type { PlaySession, SessionHost } from './playSession.ts';

/** Picture, sound and storage of a browser. */
export function createWebHost(currentSession: () => PlaySession | null | undefined): Omit<SessionHost, 'onEvent'> {
  const addressOf = (assetId: string) => findAssetAddress(currentSession()?.work.snapshot.resources, assetId);
  return {
    screen: (events) => new FilmScreen(events),
    sounds: (onWarning) => new Mixer(addressOf, onWarning),
    // Reads `localStorage` anew with each call: where the browser forbids storage, even naming it throws.
    storage: {
      getItem: (key) => localStorage.getItem(key),
      setItem: (key, value) => localStorage.setItem(key, value),
      removeItem: (key) => localStorage.removeItem(key),
    },
  };
}
