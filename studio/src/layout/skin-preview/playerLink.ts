import { PLAYER_BRIDGE_SOURCE, STUDIO_BRIDGE_SOURCE } from '#core';
import { randomDigits } from '#studio/state/edits/ids.ts';

export const newMessageId = (prefix: string): string => `${prefix}_${Date.now().toString(36)}_${randomDigits(6)}`;

interface LinkOptions {
  sessionPrefix: string;
  version: number;
  /** Called only for messages from the frame's own page, in this version of the protocol. */
  onMessage: (message: Record<string, unknown>) => void;
}

/** Exchanges window messages with the player's page in a frame. */
export function linkToPlayer<Command extends object>(frame: HTMLIFrameElement, options: LinkOptions) {
  const { version, onMessage } = options;
  const sessionId = newMessageId(options.sessionPrefix);
  const receive = ({ source, data }: MessageEvent<Record<string, unknown> | null>) => {
    if (!source || source !== frame.contentWindow) return;
    if (data?.source === PLAYER_BRIDGE_SOURCE && data.version === version) onMessage(data);
  };
  window.addEventListener('message', receive);
  return {
    sessionId,
    post: (command: Command) =>
      frame.contentWindow?.postMessage({ ...command, sessionId, source: STUDIO_BRIDGE_SOURCE, version }, '*'),
    close: () => window.removeEventListener('message', receive),
  };
}
