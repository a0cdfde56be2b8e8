import type { PloqChapter, PloqSnapshot, VariableValue } from '#schema';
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

  constructor(snapshot: PloqSnapshot) {
    this.#initial = createInitialVars(snapshot.variables);
    const clamped = clampVariables(snapshot.variables, this.#initial);
    this.#limits = limitByConditions(snapshot);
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

/** A cache by chapter. An edit replaces the chapter that it changes, so the others needn't be read again. */
const chapterTerms = new WeakMap<PloqChapter, Terms>();

/** The conditions and effects of all exits in the chapter, each once. */
export function readTerms(chapter: PloqChapter): Terms {
  const known = chapterTerms.get(chapter);
  if (known) return known;
  const graph = getChapterGraph(chapter);
  const all = chapter.interactions.flatMap((node) => getWaysOut(graph, node).exits.map((way) => way.terms));
  const once = <T>(list: T[]) => [...new Map(list.map((term) => [JSON.stringify(term), term])).values()];
  const requiredConditions = once(all.flatMap((terms) => terms.requiredConditions));
  const terms = { requiredConditions, variableEffects: once(all.flatMap((each) => each.variableEffects)) };
  chapterTerms.set(chapter, terms);
  return terms;
}

/**
 * Stops variables that only rise or only fall one step past the last value that a condition asks for. Otherwise a choice
 * that counts tries would keep the search going for ever.
 */
function limitByConditions({ chapters, variables }: PloqSnapshot): Map<string, VariableLimits> {
  const terms = chapters.map(readTerms);
  const effects = terms.flatMap(({ variableEffects }) => variableEffects);
  const conditions = terms.flatMap(({ requiredConditions }) => requiredConditions);
  const limits = [...groupBy(conditions, keyOf)].map(([name, asked]): [string, VariableLimits] => {
    const { min = -Infinity, max = Infinity } =
      variables.importantInfo.find((variable) => variable.name === name) ?? {};
    const values = asked.map(({ value }) => Number(value) || 0);
    const changes = effects.filter((effect) => keyOf(effect) === name && effect.operator !== '=');
    const steps = changes.map(
      ({ operator, value }) => Number(value) * ({ '+': 1, '-': -1 }[operator as string] ?? NaN),
    );
    const low = steps.every((step) => step <= 0) ? Math.min(...values) - 1 : min;
    const high = steps.every((step) => step >= 0) ? Math.max(...values) + 1 : max;
    return [name, { name, min: Math.max(min, low), max: Math.min(max, high) }];
  });
  return new Map(limits);
}
