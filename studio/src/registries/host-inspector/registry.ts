// Controls and operations of the studio, by id. Extensions describe their panels as data, which names these ids.
import type { ComponentType } from 'react';
import type { IntentMatch, OptionIntents } from '#core';
import type { StandardPloqOption } from '#schema';
import type { InspectorContext } from '#studio/components/inspector/schema.ts';

/** The capabilities that this studio grants to panels. */
export const STUDIO_HOST_CAPABILITIES = [
  'intent.text',
  'intent.remote',
  'recording',
  'media.control',
  'interaction.submit',
] as const;

export interface HostInspectorNode {
  interactionId: string;
  options: StandardPloqOption[];
  /** Exits that no answer can take, since no sticker leads to them. */
  exitsWithoutSticker: string[];
  chapterIndex?: number;
  chapterTitle?: string;
}

export interface HostInspectorProps {
  value: unknown;
  onChange: (value: unknown) => void;
  context: InspectorContext;
  /** The interaction to which the edited record belongs. */
  node: HostInspectorNode;
  config: Record<string, unknown>;
  capabilities: readonly string[];
  label?: string;
  help?: string | undefined;
}

interface HostEntry {
  id: string;
  title: string;
  /** Capabilities that the studio must have for this control or operation. */
  requires?: readonly string[];
}

export interface HostInspectorComponent extends HostEntry {
  render: ComponentType<HostInspectorProps>;
}

export interface HostActionArgs {
  options: StandardPloqOption[];
  hints: OptionIntents;
  prompt?: string;
  leadMargin?: unknown;
  capabilities?: readonly string[];
  props?: Record<string, unknown>;
  /** The sentence to match with the options. */
  text?: string;
  signal?: AbortSignal;
  /** Called with the local match, before the network has answered. */
  onLocal?: (match: IntentMatch) => void;
}

export interface HostInspectorAction extends HostEntry {
  run: (args: HostActionArgs) => unknown;
}

const components = new Map<string, HostInspectorComponent>();
const actions = new Map<string, HostInspectorAction>();

const isGranted = (entry: HostEntry | undefined, capabilities: readonly string[]) =>
  entry !== undefined && (entry.requires ?? []).every((needed) => capabilities.includes(needed));

export const registerHostInspectorComponent = (component: HostInspectorComponent): void =>
  void components.set(component.id, component);
export const getHostInspectorComponent = (id: string) => components.get(id);
export const isHostInspectorAvailable = (id: string, capabilities: readonly string[]): boolean =>
  isGranted(components.get(id), capabilities);

export const registerHostInspectorAction = (action: HostInspectorAction): void => void actions.set(action.id, action);
export const getHostInspectorAction = (id: string) => actions.get(id);
export const isHostActionAvailable = (id: string, capabilities: readonly string[]): boolean =>
  isGranted(actions.get(id), capabilities);

/** Runs an operation by its id. If `capabilities` is absent, every operation is allowed. */
export async function runHostInspectorAction(id: string, args: HostActionArgs): Promise<unknown> {
  const action = actions.get(id);
  if (!action) throw new Error(`HOST_ACTION_UNKNOWN: 未注册的宿主动作 ${id}`);
  if (args.capabilities && !isGranted(action, args.capabilities)) {
    throw new Error(`HOST_ACTION_CAPABILITY_DENIED: ${id} 需要 ${(action.requires ?? []).join('、')}`);
  }
  return action.run(args);
}
