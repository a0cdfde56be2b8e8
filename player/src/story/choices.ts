import { getUnifiedInteractionOptions, isOptionEnabled, type StoryVariables } from '#core';
import type { VariableValue } from '#schema';
import type { InteractionNode } from './graph.ts';

/** What the running stage of an interaction knows and the story does not. */
export interface StageView {
  locals(): Iterable<[string, VariableValue]>;
  /** Whether the exit's buttons can be seen; undefined when the stage cannot tell. */
  isExitOffered(exitId: string, entityIds: string[]): boolean | undefined;
  /** The author's own answer to the end of the countdown. */
  hasCountdownEndReceiver(): boolean;
}

/** Which exits of an interaction can be taken at this moment. */
export interface Choices {
  /** Their conditions hold. */
  open: string[];
  /** Those of them that the player can also see. */
  offered: string[];
}

/** Conditions of an exit may ask for the stage's own variables too. */
export function listChoices(node: InteractionNode, variables: StoryVariables, stage: StageView | null): Choices {
  const known = stage ? new Map([...variables, ...stage.locals()]) : variables;
  const open = node.exits.filter((exit) => isOptionEnabled(exit, known)).map(({ id }) => id);
  const isOffered = stage ? (id: string, entities: string[]) => stage.isExitOffered(id, entities) : undefined;
  const seen = new Set(getUnifiedInteractionOptions(node.interaction, isOffered).map(({ id }) => id));
  return { open, offered: open.filter((id) => seen.has(id)) };
}

/** What is taken when nobody chooses: exits that somebody can see come before the others. */
export const firstChoice = ({ open, offered }: Choices): string | undefined => offered[0] ?? open[0];
