/** The story at one moment, as the plain records that extensions read. */
import type { StoryDataSource } from 'vts-runtime-sdk';
import { isOptionEnabled, type StoryVariables, TIMEOUT_HANDLE_ID } from '#core';
import type { VariableValue } from '#schema';
import { withStageVariables } from '../../story/choices.ts';
import type { InteractionNode, StoryGraph, StoryNode } from '../../story/graph.ts';
import type { DeclaredVariables } from '../../story/variables.ts';
import type { Moment } from './player.ts';

/**
 * The raw material for the records below, gathered once so that one description uses the same
 * values throughout.
 */
export interface Values {
  declared: DeclaredVariables;
  variables: StoryVariables;
  /** The running stage's own variables, by their bare names. */
  locals: Record<string, VariableValue>;
}

export const nameNode = (node: StoryNode | undefined) =>
  node ? { id: node.id, label: (node.kind === 'scene' ? node.scene : node.interaction).label } : null;

export function describeValues({ declared, variables, locals }: Values) {
  // Variables that don't start as a number get no declaration here, though their values still
  // appear in `variables`.
  const numbers = declared.importantInfo.filter(({ initialValue }) => typeof initialValue === 'number');
  return {
    variables: { ...Object.fromEntries(variables), ...locals },
    variableDeclarations: [
      ...numbers.map(({ name, displayName, initialValue, min = null, max = null, description }) => {
        return { name, displayName, kind: 'story' as const, initialValue, min, max, description };
      }),
      ...declared.props.map(({ id: name, name: displayName, defaultValue: initialValue, description }) => {
        return { name, displayName, kind: 'prop' as const, initialValue, min: null, max: null, description };
      }),
    ],
  };
}

/** Describes an interaction. To extensions every exit is an option, with or without a sticker. */
export function describeInteraction(
  graph: StoryGraph,
  node: InteractionNode,
  { variables, locals }: Values,
): NonNullable<Moment['currentInteraction']> {
  const { label, timeoutSeconds, transitionTiming } = node.interaction;
  // The prefix goes back on, `score` to `local:score`, before the stage's variables join the
  // story's for testing the exits' conditions.
  const scoped = Object.entries(locals).map(([name, value]) => [`local:${name}`, value] as const);
  const known = withStageVariables(variables, scoped);
  const timeout = graph.connectionsFrom(node.id).find(({ sourceHandle }) => sourceHandle === TIMEOUT_HANDLE_ID);
  // Copies three fields of each rule into new objects, so extensions get neither the graph's own
  // rules nor other fields on them.
  const copy = (rules: readonly { variableName: string; operator: string; value: VariableValue }[]) =>
    rules.map(({ variableName, operator, value }) => ({ variableName, operator, value }));
  // The chosen option and the timeout can't be known from the graph, so they start as null and
  // false, and `LivePlayer` overrides them with the running state. A timeout of 0 or less is given
  // as null, meaning there is no limit.
  return {
    id: node.id,
    label,
    selectedOptionId: null,
    isTimedOut: false,
    timeoutSeconds: timeoutSeconds > 0 ? timeoutSeconds : null,
    transitionTiming: transitionTiming ?? null,
    options: node.exits.map((exit) => ({
      id: exit.id,
      text: exit.name,
      enabled: isOptionEnabled(exit, known),
      requiredConditions: copy(exit.requiredConditions),
      variableEffects: copy(exit.variableEffects),
      target: nameNode(graph.find(graph.exitConnection(node, exit.id)?.target ?? '')),
    })),
    timeoutTarget: nameNode(timeout && graph.find(timeout.target)),
  };
}

export function describeVariables({ declared, variables, locals }: Values): StoryDataSource['variables'] {
  const props = new Set(declared.props.map(({ id }) => id));
  // Any name that isn't a declared prop is labelled `importantInfo`, even if it has no
  // declaration.
  const global = [...variables].map(
    ([name, value]) => [name, { value, declared: props.has(name) ? 'prop' : 'importantInfo' }] as const,
  );
  return { global: Object.fromEntries(global), stage: locals };
}

/** Caches a value, and computes it again only when one of its inputs has changed. */
export function memo<T>(read: () => readonly unknown[], make: () => T): () => T {
  // Only the latest result is kept, so going back to earlier inputs computes the value again and
  // gives a new object.
  let last: { inputs: readonly unknown[]; value: T } | undefined;
  return () => {
    const inputs = read();
    // On the first call `last` is undefined, which also leads to `make`. Inputs are compared one
    // by one with `Object.is`, so an object changed in place counts as unchanged. If `make`
    // throws, the earlier entry stays and the next call tries again.
    if (!last?.inputs.every((input, index) => Object.is(input, inputs[index]))) last = { inputs, value: make() };
    return last.value;
  };
}
