import type { PloqSnapshot } from '#schema';
import { OFFICIAL_VOICE_ID } from '../extensions/index.ts';

export type BillingKeyReason =
  | { kind: 'interaction-voice'; nodeIds: string[] }
  | { kind: 'extension-capability'; extensionIds: string[] };

export interface BillingKeyNeed {
  used: boolean;
  reasons: BillingKeyReason[];
}

/** Whether a packaged work would recognise typed or spoken answers, which is billed to a key chosen when packaging. */
export function inspectBillingKeyNeed(
  snapshot?: Pick<PloqSnapshot, 'officialExtensions' | 'runtimeExtensions'>,
): BillingKeyNeed {
  const voice = snapshot?.officialExtensions?.find(({ id }) => id === OFFICIAL_VOICE_ID);
  const bindings = voice && voice.enabled !== false ? voice.bindings : [];
  const nodeIds = bindings.flatMap(({ enabled, nodeId }) => (enabled !== false && nodeId ? [nodeId] : []));
  const extensionIds = (snapshot?.runtimeExtensions ?? [])
    // The type lacks this capability, since only official extensions have it.
    .filter(({ enabled, capabilities }) => enabled !== false && (capabilities as string[]).includes('voice.transcribe'))
    .map(({ id }) => id);

  const reasons: BillingKeyReason[] = [];
  if (nodeIds.length > 0) reasons.push({ kind: 'interaction-voice', nodeIds: [...new Set(nodeIds)] });
  if (extensionIds.length > 0) reasons.push({ kind: 'extension-capability', extensionIds });
  return { used: reasons.length > 0, reasons };
}
