import { Registry } from './Registry.ts';
import { type EvalContext, evaluateWhen, type WhenClause } from './when.ts';

export type CommandContext = EvalContext;

export interface CommandDescriptor {
  id: string;
  when?: WhenClause[];
  run: (context: CommandContext, ...args: unknown[]) => unknown;
}

export class CommandRegistry extends Registry<CommandDescriptor> {
  /** Runs a command and returns its result, so that extensions can call each other through commands. */
  async execute(id: string, context: CommandContext, ...args: unknown[]): Promise<unknown> {
    const command = this.get(id);
    if (!command) throw new Error(`命令未注册：${id}`);
    if (!evaluateWhen(command.when, context)) return undefined;
    return command.run(context, ...args);
  }
}
