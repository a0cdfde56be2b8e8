import type { PloqVariable, PloqVariablesFile, VariableValue } from '#schema';
import {
  clampVariables,
  computeOptionEffects,
  createInitialVars,
  isOptionEnabled,
  storyVariableKey,
  type StoryVariables,
  type WayByExit,
} from '#core';

/** The variables whose values differ from those at the beginning of the story. */
export type VariableChanges = ReadonlyMap<string, VariableValue>;

/** Applies conditions and effects while a search follows the story. Keeps only changed values, to save memory. */
export class ChangingVariables {
  readonly #initial: StoryVariables;
  readonly #declared: ReadonlyMap<string, PloqVariable>;
  /** Variables that start outside their limits. The next choice clamps them. */
  readonly #beyond: readonly string[];

  constructor(file: PloqVariablesFile) {
    this.#initial = createInitialVars(file);
    this.#declared = new Map(file.importantInfo.map((variable) => [variable.name, variable]));
    const clamped = clampVariables(file, this.#initial);
    this.#beyond = [...clamped.keys()].filter((name) => clamped.get(name) !== this.#initial.get(name));
  }

  allows({ requiredConditions }: WayByExit['terms'], changes: VariableChanges): boolean {
    const names = requiredConditions.map(({ variableName }) => storyVariableKey(variableName));
    return isOptionEnabled({ requiredConditions }, this.#valuesOf(names, changes));
  }

  /** The changes after the viewer has taken an exit. */
  after({ variableEffects }: WayByExit['terms'], changes: VariableChanges): VariableChanges {
    const names = [...variableEffects.map(({ variableName }) => storyVariableKey(variableName)), ...this.#beyond];
    if (names.length === 0) return changes;
    const importantInfo = names.flatMap((name) => this.#declared.get(name) ?? []);
    const values = computeOptionEffects(this.#valuesOf(names, changes), { variableEffects });
    const next = new Map(changes);
    for (const [name, value] of clampVariables({ importantInfo }, values)) {
      if (value === this.#initial.get(name)) next.delete(name);
      else next.set(name, value);
    }
    return next;
  }

  #valuesOf(names: readonly string[], changes: VariableChanges): StoryVariables {
    return new Map(
      names.flatMap((name) => {
        const value = changes.get(name) ?? this.#initial.get(name);
        return value === undefined ? [] : [[name, value] as const];
      }),
    );
  }
}
