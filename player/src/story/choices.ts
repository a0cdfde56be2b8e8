import { getUnifiedInteractionOptions, isOptionEnabled, type StoryVariables } from '#core';
import type { VariableValue } from '#schema';
import type { InteractionNode } from './graph.ts';

/** What the running stage of an interaction knows and the story does not. */
export interface StageView {
  /** The stage's own variables, each name with the prefix "local:". */
  locals(): Iterable<[string, VariableValue]>;
  /** Whether the exit is enabled and one of its stickers visible; undefined when the stage cannot tell. */
  isExitOffered(exitId: string, entityIds: string[]): boolean | undefined;
  /** Whether the stage itself handles the end of the countdown, so that no exit is taken for the viewer. */
  hasCountdownEndReceiver(): boolean;
}

/** Which exits of an interaction can be taken at this moment. */
export interface Choices {
  /** The exits whose conditions hold. */
  open: string[];
  /** The open exits that the viewer can also see. */
  offered: string[];
}

/**
 * Adds the stage's own variables to the story's, since the conditions of an exit may name them, with or without the
 * prefix "local:". "global:" still means the story's variable, even if the stage has one of the same name.
 */
export function withStageVariables(
  variables: StoryVariables,
  locals: Iterable<readonly [string, VariableValue]>,
): StoryVariables {
  const scoped = [...locals];
  const bare = scoped.map(([name, value]) => [name.replace(/^local:/, ''), value] as const);
  const ofStory = [...variables].map(([name, value]) => [`global:${name}`, value] as const);
  return new Map([...variables, ...ofStory, ...bare, ...scoped]);
}

const knownVariables = (variables: StoryVariables, stage: StageView | null): StoryVariables =>
  stage ? withStageVariables(variables, stage.locals()) : variables;

function seenOptions({ interaction }: InteractionNode, stage: StageView | null) {
  const isOffered = stage ? (id: string, entities: string[]) => stage.isExitOffered(id, entities) : undefined;
  return getUnifiedInteractionOptions(interaction, isOffered);
}

export function listChoices(node: InteractionNode, variables: StoryVariables, stage: StageView | null): Choices {
  const known = knownVariables(variables, stage);
  const open = node.exits.filter((exit) => isOptionEnabled(exit, known)).map(({ id }) => id);
  const seen = new Set(seenOptions(node, stage).map(({ id }) => id));
  return { open, offered: open.filter((id) => seen.has(id)) };
}

export function listOptions(node: InteractionNode, variables: StoryVariables, stage: StageView | null) {
  const known = knownVariables(variables, stage);
  return seenOptions(node, stage).map((option) => ({
    id: option.id,
    text: option.text,
    enabled: isOptionEnabled(option, known),
  }));
}

/** The first open exit: if possible one that the viewer can see. */
export const firstChoice = ({ open, offered }: Choices): string | undefined => offered[0] ?? open[0];
