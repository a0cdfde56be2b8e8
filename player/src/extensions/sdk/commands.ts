/** SDK commands that change the story's variables, or the viewer's place in it. */
import type { ExtensionVariableDecl, PlayerExtensionContext as Context } from 'vts-runtime-sdk';
import { PloqPropSchema, PloqVariableSchema } from '#schema';
import { describeStory } from '../../story/dataSource.ts';
import type { DeclaredVariables } from '../../story/variables.ts';
import type { Caller } from './caller.ts';
import { expectExecution, isOfType, outcomeOf } from './checks.ts';
import { type Player, Refusal } from './player.ts';

/**
 * Builds the variable commands of one caller. Each call fetches the player afresh through
 * `caller`. Only `set` asks for the `variables.write` right and compares the caller's expected
 * execution with the current one.
 */
export function variableCommands(caller: Caller): Context['variables'] {
  const { activation } = caller;
  const ownName = (name: string) => `ext:${activation.extension.id}:${name}`;
  // A name that the extension registered wins over a story variable of the same name. For
  // extension `a` that registered `score`, `score` becomes `ext:a:score`; if it registered
  // nothing, `score` stays as it is.
  const fullName = (name: string) => (activation.registered.has(ownName(name)) ? ownName(name) : name);
  const valueOf = (player: Player, name: string) => {
    const { variables } = player.moment();
    // The own-property test keeps inherited names such as `toString` from passing for variables.
    // `set` relies on `undefined` to recognise a name that doesn't exist.
    return Object.hasOwn(variables, fullName(name)) ? variables[fullName(name)] : undefined;
  };
  return {
    get: (name) => valueOf(caller.engine(), name),
    set(name, value, expected) {
      const player = caller.command('variables.write');
      expectExecution(player, expected);
      const present = valueOf(player, name);
      if (present === undefined) throw new Refusal('INVALID_TARGET', `没有变量「${name}」`);
      // The value already held decides the type, so a number can't become a string, and `NaN` or
      // `Infinity` is refused for a number.
      if (!isOfType(value, typeof present))
        throw new Refusal('INVALID_TARGET', `变量「${name}」需要 ${typeof present}`);
      player.setVariable(fullName(name), value);
    },
    register(declarations) {
      const player = caller.reach();
      // An extension that is compiled again during play may register its variables while it is activated.
      if (player.phase === 'playing' && !activation.isActivating) {
        throw new Refusal('NOT_READY', '变量只能在故事开始之前注册');
      }
      const fresh = new Map<string, ExtensionVariableDecl>();
      for (const declaration of declarations) {
        if (!declaration.name) throw new Refusal('INVALID_TARGET', '注册的变量缺少 name');
        const name = ownName(declaration.name);
        // The first declaration of a name wins, within one call and across calls, so registering
        // again neither fails nor resets the variable.
        if (!activation.registered.has(name) && !fresh.has(name)) fresh.set(name, declaration);
      }
      player.declare(asVariables(fresh));
      // The names are recorded last, so a declaration that fails to parse leaves `registered`
      // unchanged and the whole call can be repeated.
      for (const name of fresh.keys()) activation.registered.add(name);
    },
  };
}

/**
 * The map's key is the prefixed name. It goes into `id` for a prop but into `name` for the other
 * kind, where the readable name has a field of its own.
 */
function asVariables(declarations: ReadonlyMap<string, ExtensionVariableDecl>): DeclaredVariables {
  const variables: DeclaredVariables = { importantInfo: [], props: [] };
  for (const [key, declaration] of declarations) {
    const { name, displayName = name, description } = declaration;
    if (declaration.kind === 'prop') {
      const { defaultValue = false } = declaration;
      variables.props.push(PloqPropSchema.parse({ id: key, name: displayName, description, defaultValue }));
    } else {
      const { initialValue = 0, min, max } = declaration;
      const variable = { name: key, displayName, description, initialValue, min, max };
      variables.importantInfo.push(PloqVariableSchema.parse(variable));
    }
  }
  return variables;
}

export function storyCommands(caller: Caller): Context['story'] {
  const goTo =
    (way: 'jump' | 'rewind'): Context['story']['jump'] =>
    (nodeId, expected, chapterIndex) => {
      const player = caller.command(`story.${way}`);
      expectExecution(player, expected);
      const node = describeStory(player.host.work.snapshot).nodes.find(({ id }) => id === nodeId);
      // Without a chapter the node's own index is compared with itself and passes. For a node in
      // chapter 2, passing 2 or nothing is accepted and passing 1 is refused.
      if (!node || (chapterIndex ?? node.chapterIndex) !== node.chapterIndex) {
        throw new Refusal('INVALID_TARGET', `找不到节点「${nodeId}」`);
      }
      player.goTo(nodeId, way);
      // The outcome is read after the move, because the move itself may be what starts waiting for
      // a lock.
      return outcomeOf(player);
    };
  return {
    jump: goTo('jump'),
    rewind: goTo('rewind'),
    restart(expected) {
      const player = caller.command('story.restart');
      expectExecution(player, expected);
      player.restart();
      return outcomeOf(player);
    },
  };
}
