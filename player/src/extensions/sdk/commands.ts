/** What changes the story or its variables. Each names the execution that it means, so that a late one changes nothing. */
import type {
  CommandOutcome,
  ExtensionVariableDecl,
  PlayerExtensionContext as Context,
  RuntimeExecutionIdentity,
  RuntimeInteractionResultValues,
} from 'vts-runtime-sdk';
import { PloqPropSchema, PloqVariableSchema } from '#schema';
import { describeStory } from '../../story/dataSource.ts';
import type { DeclaredVariables } from '../../story/variables.ts';
import { findInteractionView, type PlacedView } from '../placing.ts';
import type { Caller } from './caller.ts';
import { type Player, Refusal } from './player.ts';

function expectExecution(player: Player, expected: RuntimeExecutionIdentity | undefined): void {
  const { sessionId, nodeExecutionId } = player.moment().execution;
  if (expected?.sessionId === sessionId && expected.nodeExecutionId === nodeExecutionId) return;
  throw new Refusal('STALE_INSTANCE', '故事已经不在命令所指的位置');
}

const outcomeOf = ({ isHeld }: Player): CommandOutcome => (isHeld ? 'authorization-pending' : 'accepted');

const isOfType = (value: unknown, type: string) =>
  typeof value === type && (type !== 'number' || Number.isFinite(value));

export function variableCommands(caller: Caller): Context['variables'] {
  const { activation } = caller;
  const ownName = (name: string) => `ext:${activation.extension.id}:${name}`;
  const fullName = (name: string) => (activation.registered.has(ownName(name)) ? ownName(name) : name);
  const valueOf = (player: Player, name: string) => {
    const { variables } = player.moment();
    return Object.hasOwn(variables, fullName(name)) ? variables[fullName(name)] : undefined;
  };
  return {
    get: (name) => valueOf(caller.engine(), name),
    set(name, value, expected) {
      const player = caller.command('variables.write');
      expectExecution(player, expected);
      const present = valueOf(player, name);
      if (present === undefined) throw new Refusal('INVALID_TARGET', `没有变量「${name}」`);
      if (!isOfType(value, typeof present))
        throw new Refusal('INVALID_TARGET', `变量「${name}」需要 ${typeof present}`);
      player.setVariable(fullName(name), value);
    },
    register(declarations) {
      const player = caller.reach();
      // An extension that is compiled anew during play activates then.
      if (player.phase === 'playing' && !activation.isActivating) {
        throw new Refusal('NOT_READY', '变量只能在故事开始之前注册');
      }
      const fresh = new Map<string, ExtensionVariableDecl>();
      for (const declaration of declarations) {
        if (!declaration.name) throw new Refusal('INVALID_TARGET', '注册的变量缺少 name');
        const name = ownName(declaration.name);
        if (!activation.registered.has(name) && !fresh.has(name)) fresh.set(name, declaration);
      }
      player.declare(asVariables(fresh));
      for (const name of fresh.keys()) activation.registered.add(name);
    },
  };
}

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
      if (!node || (chapterIndex ?? node.chapterIndex) !== node.chapterIndex) {
        throw new Refusal('INVALID_TARGET', `找不到节点「${nodeId}」`);
      }
      player.goTo(nodeId, way);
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

/** An interaction view means the execution that it was mounted for; any other caller the one that runs. */
export function interactionCommands(
  caller: Caller,
  mounted?: { placed: () => PlacedView; execution: RuntimeExecutionIdentity },
): Context['interaction'] {
  const { activation } = caller;
  let submitted: string | null | undefined;
  const capture = () => mounted?.execution ?? caller.engine().moment().execution;

  function submit(execution: RuntimeExecutionIdentity, send: (player: Player) => void): CommandOutcome {
    const player = caller.command('interaction.submit');
    const { retiring, currentInteraction, execution: now } = player.moment();
    const { nodeExecutionId } = execution;
    const isOver = nodeExecutionId !== now.nodeExecutionId;
    if (retiring?.nodeExecutionId === nodeExecutionId || (isOver && submitted === nodeExecutionId)) {
      throw new Refusal('ALREADY_SUBMITTED', '这次互动已经有了结果');
    }
    expectExecution(player, execution);
    if (!currentInteraction) {
      throw retiring
        ? new Refusal('ALREADY_SUBMITTED', '这次互动已经有了结果')
        : new Refusal('NOT_READY', '现在没有互动');
    }
    send(player);
    submitted = nodeExecutionId;
    return outcomeOf(player);
  }

  function checkResults(player: Player, values: RuntimeInteractionResultValues): void {
    const placed = mounted?.placed() ?? findInteractionView(player.host.work.plan, player.moment().execution.nodeId!);
    const view = placed?.extension.id === activation.extension.id ? placed.view : undefined;
    const declared = view?.resultVariables ?? activation.extension.artifact?.viewResultVariables?.[view?.id ?? ''];
    for (const [name, value] of Object.entries(values)) {
      const type = declared?.find((variable) => variable.name === name)?.type;
      if (!type) throw new Refusal('INVALID_TARGET', `结果变量「${name}」没有在 viewResultVariables 里声明`);
      if (!isOfType(value, type)) throw new Refusal('INVALID_TARGET', `结果变量「${name}」需要 ${type}`);
    }
  }

  return {
    captureInteraction() {
      const execution = capture();
      return { submit: (exitId) => submit(execution, (player) => player.submit(exitId)) };
    },
    finish: (values) =>
      submit(capture(), (player) => {
        checkResults(player, values);
        player.finish(values);
      }),
  };
}
