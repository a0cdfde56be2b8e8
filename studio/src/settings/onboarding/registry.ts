/*
 * Holds the hint definitions that the scheduler chooses from, keyed by id, and starts with the
 * built-in ones unless the constructor gets another list. Registering accepts a hint unchecked;
 * faults come to light only when validation is called, which reports them as texts and doesn't
 * throw. The instance exported at the end is shared by its importers, so a hint registered there
 * is seen by all of them.
 */
import { BUILTIN_HINTS } from './hints/builtinHints.ts';
import type { HintDefinition } from './hints/definition.ts';

export class HintRegistry {
  readonly #hints = new Map<string, HintDefinition>();

  constructor(hints: readonly HintDefinition[] = BUILTIN_HINTS) {
    for (const hint of hints) this.register(hint);
  }

  /** Adds a hint, or replaces the one with the same id. */
  register(hint: HintDefinition): void {
    // A replaced hint keeps its old position in the map, and so its place among hints of equal
    // priority.
    this.#hints.set(hint.id, hint);
  }

  unregister(id: string): boolean {
    return this.#hints.delete(id);
  }

  getById(id: string): HintDefinition | undefined {
    return this.#hints.get(id);
  }

  /** All hints, the most important first. Those of equal priority come in the order of registration. */
  getAll(): HintDefinition[] {
    // Sorts a copy, so the map keeps the order of registration.
    return [...this.#hints.values()].sort((a, b) => b.priority - a.priority);
  }

  validate(): { valid: boolean; errors: string[] } {
    const errors = [...this.#hints.values()].flatMap(faultsOf);
    return { valid: errors.length === 0, errors };
  }

  /**
   * Also drops hints that were registered later, not just changes to built-in ones.
   */
  resetToBuiltin(): void {
    this.#hints.clear();
    for (const hint of BUILTIN_HINTS) this.register(hint);
  }
}

/**
 * Each check yields a message or false, and the filter keeps the messages, so one hint can report
 * several faults. The version pattern has no end anchor: "1.2.0-beta" passes, "1.2" doesn't.
 */
function faultsOf(hint: HintDefinition): string[] {
  const { id, introducedIn, priority } = hint;
  return [
    (typeof id !== 'string' || !id) && `Hint missing valid string id: ${JSON.stringify(hint)}`,
    !/^\d+\.\d+\.\d+/.test(introducedIn) && `Hint "${id}" has invalid introducedIn version: "${introducedIn}"`,
    typeof hint.when !== 'function' && `Hint "${id}" has non-function "when" predicate`,
    typeof hint.isDone !== 'function' && `Hint "${id}" has non-function "isDone" predicate`,
    (typeof priority !== 'number' || Number.isNaN(priority)) && `Hint "${id}" has invalid priority`,
    !(hint.titleKey && hint.bodyKey) && `Hint "${id}" missing titleKey or bodyKey`,
  ].filter((fault) => fault !== false);
}

export const hintRegistry = new HintRegistry();
