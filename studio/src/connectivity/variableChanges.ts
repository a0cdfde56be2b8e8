import type { PloqChapter, PloqSnapshot, PloqVariableEffect, VariableValue } from '#schema';
import {
  clampVariables,
  computeOptionEffects,
  createInitialVars,
  getChapterGraph,
  getWaysOut,
  groupBy,
  isOptionEnabled,
  storyVariableKey,
  type StoryVariables,
  type VariableLimits,
  type WayByExit,
} from '#core';

/** The variables whose values differ from those at the beginning of the story. */
export type VariableChanges = ReadonlyMap<string, VariableValue>;

type Terms = WayByExit['terms'];

const keyOf = ({ variableName }: { variableName: string }): string => storyVariableKey(variableName);

/** Applies conditions and effects while a search follows the story. Keeps only changed values, to save memory. */
export class ChangingVariables {
  readonly #initial: StoryVariables;
  /** The limits of the variables that conditions ask for. No other variable decides where a viewer can go. */
  readonly #limits: ReadonlyMap<string, VariableLimits>;
  /** Variables that start outside their limits. The next choice clamps them. */
  readonly #beyond: readonly string[];

  constructor({ chapters, variables: file }: PloqSnapshot) {
    this.#initial = createInitialVars(file);
    const clamped = clampVariables(file, this.#initial);
    this.#limits = limitByConditions(
      file.importantInfo,
      chapters.flatMap((chapter) => [...readUses(chapter)]),
    );
    this.#beyond = [...this.#limits.keys()].filter((name) => clamped.get(name) !== this.#initial.get(name));
  }

  allows({ requiredConditions }: Terms, changes: VariableChanges): boolean {
    return isOptionEnabled({ requiredConditions }, this.#valuesOf(requiredConditions.map(keyOf), changes));
  }

  /** The changes after the viewer has taken an exit. */
  after(terms: Terms, changes: VariableChanges): VariableChanges {
    const variableEffects = terms.variableEffects.filter((effect) => this.#limits.has(keyOf(effect)));
    const names = [...variableEffects.map(keyOf), ...this.#beyond];
    if (names.length === 0) return changes;
    const importantInfo = names.map((name) => this.#limits.get(name)!);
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

/** How exits use a variable: the values that conditions ask for, and the steps by which effects raise or lower it. */
interface Use {
  asked: Set<number>;
  steps: Set<number>;
}

/** A cache by chapter. An edit replaces the chapter that it changes, so the others needn't be read again. */
const chapterUses = new WeakMap<PloqChapter, Map<string, Use>>();

export function readUses(chapter: PloqChapter): Map<string, Use> {
  const known = chapterUses.get(chapter);
  if (known) return known;
  const uses = new Map<string, Use>();
  const entryOf = (reference: { variableName: string }) => {
    const name = keyOf(reference);
    if (!uses.has(name)) uses.set(name, { asked: new Set(), steps: new Set() });
    return uses.get(name)!;
  };
  const graph = getChapterGraph(chapter);
  for (const { terms } of chapter.interactions.flatMap((node) => getWaysOut(graph, node).exits)) {
    for (const condition of terms.requiredConditions) entryOf(condition).asked.add(Number(condition.value) || 0);
    for (const effect of terms.variableEffects) entryOf(effect).steps.add(stepOf(effect));
  }
  chapterUses.set(chapter, uses);
  return uses;
}

/** How much an effect adds: 0 where it sets a value, NaN where it multiplies or divides. */
function stepOf({ operator, value }: PloqVariableEffect): number {
  if (operator === '=') return 0;
  return operator === '+' ? Number(value) : operator === '-' ? -Number(value) : NaN;
}

/**
 * Stops variables that only rise or only fall one step past the last value that a condition asks for. Otherwise a choice
 * that counts tries would keep the search going for ever.
 */
function limitByConditions(declared: readonly VariableLimits[], uses: readonly [string, Use][]) {
  const limits = [...groupBy(uses, ([name]) => name)].flatMap(([name, all]): [string, VariableLimits][] => {
    const asked = all.flatMap(([, use]) => [...use.asked]);
    const steps = all.flatMap(([, use]) => [...use.steps]);
    if (asked.length === 0) return [];
    const { min = -Infinity, max = Infinity } = declared.find((variable) => variable.name === name) ?? {};
    const low = steps.every((step) => step <= 0) ? Math.min(...asked) - 1 : min;
    const high = steps.every((step) => step >= 0) ? Math.max(...asked) + 1 : max;
    return [[name, { name, min: Math.max(min, low), max: Math.min(max, high) }]];
  });
  return new Map(limits);
}
