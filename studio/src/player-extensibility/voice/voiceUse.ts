import { OFFICIAL_VOICE_ID } from '#core';
import type { PloqSnapshot } from '#schema';

const isSpoken = (config: unknown) => (config as { mode?: unknown } | null | undefined)?.mode !== 'text';

/** Whether viewers may answer by voice somewhere, and so whether the microphone should be ready. */
export function isVoiceInteractiveSnapshot(snapshot: PloqSnapshot | null | undefined): boolean {
  if (!snapshot) return false;
  const { main, chapters, officialExtensions = [] } = snapshot;
  if ([...main.permissions, ...main.meta.permissions].includes('record')) return true;

  const voice = officialExtensions.find(({ id }) => id === OFFICIAL_VOICE_ID);
  const isBound = voice?.bindings.some(({ enabled, nodeId, config }) => enabled && nodeId && isSpoken(config));
  // Works of older studios keep the voice settings in the interaction node.
  return (
    (voice?.enabled !== false && isBound === true) ||
    chapters.some(({ interactions }) =>
      interactions.some(({ ext }) =>
        Object.entries(ext ?? {}).some(
          ([key, config]) => /voice|speech|audio-input|record/.test(key) && isSpoken(config),
        ),
      ),
    )
  );
}
