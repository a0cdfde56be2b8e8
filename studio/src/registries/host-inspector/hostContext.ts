import { getUnifiedInteractionOptions, type OptionIntents } from '#core';
import { isPlainObject, type PloqInteraction, type StandardPloqOption } from '#schema';
import type { InspectorContext } from '#studio/components/inspector/schema.ts';
import type { HostActionArgs, HostInspectorNode } from './registry.ts';

export const asRecord = (value: unknown): Record<string, unknown> | undefined =>
  isPlainObject(value) ? value : undefined;

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

export function collectCapabilities({ hostCapabilities, hostNodeData }: InspectorContext): string[] {
  if (hostCapabilities) return [...hostCapabilities];
  const granted = hostNodeData?.__hostCapabilities;
  return Array.isArray(granted) ? granted.filter((entry) => typeof entry === 'string') : [];
}

function hostOptions({ hostNodeData }: InspectorContext): StandardPloqOption[] {
  return typeof hostNodeData?.id === 'string'
    ? getUnifiedInteractionOptions(hostNodeData as unknown as PloqInteraction)
    : [];
}

export function resolveNode(context: InspectorContext): HostInspectorNode {
  const { _chapterIndex: chapterIndex, _chapterTitle: chapterTitle } = context.hostNodeData ?? {};
  return {
    interactionId: String(context.nodeId ?? ''),
    options: hostOptions(context),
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
