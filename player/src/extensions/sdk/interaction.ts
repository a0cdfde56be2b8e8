/*
 * Ends an interaction for an extension, either by naming an exit or by handing over result values
 * from which the player picks one. Both ways pass through `submit`, which compares the execution
 * the command was made for with the current one before the player acts. Values are also checked
 * against the variables that the view declares.
 */
import type {
  CommandOutcome,
  PlayerExtensionContext as Context,
  RuntimeExecutionIdentity,
  RuntimeInteractionResultValues,
} from 'vts-runtime-sdk';
import { findInteractionView, type PlacedView } from '../placing.ts';
import type { Caller } from './caller.ts';
import { expectExecution, isOfType, outcomeOf } from './checks.ts';
import { type Player, Refusal } from './player.ts';

/**
 * Builds the commands that submit a result. An interaction view can submit only to the execution it was mounted for.
 */
export function interactionCommands(
  caller: Caller,
  mounted?: { placed: () => PlacedView; execution: RuntimeExecutionIdentity },
): Context['interaction'] {
  const { activation } = caller;
  // Remembers the last execution that got a result here, so that a repeat after the story has
  // moved on is refused as already submitted, not as stale.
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
    // Set only once `send` has returned, so a refused exit or value leaves the interaction open to
    // another try.
    submitted = nodeExecutionId;
    return outcomeOf(player);
  }

  // Checks the whole batch before `finish` writes the first value, so one bad value leaves none of
  // them applied.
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
      // Fixed now and not at the later `submit`, so an exit chosen for one interaction can't land
      // in the next.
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
