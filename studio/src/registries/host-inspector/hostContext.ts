/*
 * Turns an inspector context into the plain data that host controls and actions take. resolveNode
 * describes the interaction, while buildHostActionArgs gathers the arguments for running an
 * action; both compute their options through hostOptions, so the same context leads both through
 * the same derivation. Loosely typed node data is narrowed on the way, and text of the wrong type
 * becomes undefined.
 */
import { getUnifiedInteractionOptions, type OptionIntents } from '#core';
import { isPlainObject, normalizeInteractionExits, type PloqInteraction } from '#schema';
import type { InspectorContext } from '#studio/components/inspector/schema.ts';
import type { HostActionArgs, HostInspectorNode } from './registry.ts';

export const asRecord = (value: unknown): Record<string, unknown> | undefined =>
  isPlainObject(value) ? value : undefined;

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

export function collectCapabilities({ hostCapabilities, hostNodeData }: InspectorContext): string[] {
  // A list given by the context wins even when it is empty: [] yields no capabilities and does not
  // fall back to the node's data. The copy keeps callers from changing the context's own list.
  if (hostCapabilities) return [...hostCapabilities];
  const granted = hostNodeData?.__hostCapabilities;
  return Array.isArray(granted) ? granted.filter((entry) => typeof entry === 'string') : [];
}

/**
 * Only the id is checked before the cast, so other fields may still be absent or of another type.
 * Without a string id, the callers pass on undefined.
 */
const interactionOf = ({ hostNodeData }: InspectorContext): PloqInteraction | undefined =>
  typeof hostNodeData?.id === 'string' ? (hostNodeData as unknown as PloqInteraction) : undefined;

const hostOptions = (context: InspectorContext) => getUnifiedInteractionOptions(interactionOf(context));

export function resolveNode(context: InspectorContext): HostInspectorNode {
  const { _chapterIndex: chapterIndex, _chapterTitle: chapterTitle } = context.hostNodeData ?? {};
  return {
    interactionId: String(context.nodeId ?? ''),
    options: hostOptions(context),
    exitsWithoutSticker: normalizeInteractionExits(interactionOf(context))
      .filter(({ boundEntityIds }) => boundEntityIds.length === 0)
      .map(({ name }) => name),
    chapterIndex: typeof chapterIndex === 'number' ? chapterIndex : undefined,
    chapterTitle: textOf(chapterTitle),
  };
}

export const hintsOf = (value: unknown): OptionIntents => (asRecord(value) ?? {}) as OptionIntents;

export const promptOf = ({ hostNodeData }: InspectorContext) => textOf(hostNodeData?.choicePrompt);

export function buildHostActionArgs(context: InspectorContext, props?: Record<string, unknown>): HostActionArgs {
  return {
    options: hostOptions(context),
    hints: hintsOf(context.data.optionIntents),
    prompt: promptOf(context),
    leadMargin: context.data.leadMargin,
    capabilities: context.hostCapabilities,
    props,
  };
}
