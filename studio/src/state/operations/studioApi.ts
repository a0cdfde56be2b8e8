/** How operations are declared for the AI agent, outside clients and extensions, and when the author is asked. */
import type { z } from 'zod';
import type { StudioExecutionContext } from './executionContext.ts';

export type StudioApiCategory =
  | 'assets'
  | 'audio'
  | 'commercial'
  | 'debug'
  | 'docs'
  | 'exec'
  | 'extensions'
  | 'fs'
  | 'graph'
  | 'help'
  | 'image'
  | 'interaction'
  | 'preview'
  | 'project'
  | 'simulator'
  | 'stage'
  | 'themes'
  | 'variables'
  | 'view';

export type ApiWriteClass = 'read' | 'workspace' | 'destructive' | 'session-side-effect';

export interface StudioApiDefinition<Parameters extends z.ZodType = z.ZodType, Result = unknown> {
  /** The category, a dot and a verb phrase: "graph.deleteNodes". */
  id: `${StudioApiCategory}.${string}`;
  category: StudioApiCategory;
  access: 'query' | 'mutation';
  writeClass?: ApiWriteClass;
  /** Whether the operation may run again after a failed attempt. When absent, only queries may. */
  retrySafe?: boolean;
  requiresConfirmation?: boolean;
  title: string;
  /** Tells the model what the operation does, returns and may fail with. */
  description: string;
  /** An object schema, which may have a preprocessing step before it. */
  parameters: Parameters;
  // Declared as a method, so that one list can hold operations with different parameters.
  execute(parameters: z.output<Parameters>, context: StudioExecutionContext): Promise<Result>;
  /** Shortens the result for a model that can take in `room` characters. Extensions get the full result. */
  toModel?(result: Result, parameters: z.output<Parameters>, room: number): unknown;
}

export const defineStudioApi = <Parameters extends z.ZodType, Result>(
  definition: StudioApiDefinition<Parameters, Result>,
): StudioApiDefinition<Parameters, Result> => definition;

/** A failure from which the calling model or client may recover. */
export class StudioApiError extends Error {
  override readonly name = 'StudioApiError';

  constructor(
    /** In upper snake case: "NODE_NOT_FOUND". */
    readonly errorCode: string,
    message: string,
    readonly details?: unknown,
  ) {
    super(message);
  }
}

type Reach = Pick<StudioApiDefinition, 'access' | 'writeClass' | 'requiresConfirmation'>;

function resolveApiWriteClass({ access, writeClass }: Reach): ApiWriteClass {
  return writeClass ?? (access === 'query' ? 'read' : 'workspace');
}

export type ApprovalPolicy = 'never' | 'on-request' | 'untrusted';

export interface PermissionProfile {
  sandbox: 'workspace-write';
  approval: ApprovalPolicy;
  reviewer: 'user' | 'auto-review';
}

export function permissionProfileForMode(_mode: string, reviewer = 'auto-review'): PermissionProfile {
  return reviewer === 'user'
    ? { sandbox: 'workspace-write', approval: 'untrusted', reviewer: 'user' }
    : { sandbox: 'workspace-write', approval: 'on-request', reviewer: 'auto-review' };
}

/** Whether the agent asks the author before it runs an operation. */
export function resolveRequiresConfirm(definition: Reach, approval: ApprovalPolicy = 'on-request'): boolean {
  const writeClass = resolveApiWriteClass(definition);
  if (approval === 'never' || writeClass === 'read') return false;
  if (approval === 'untrusted') return true;
  return definition.requiresConfirmation ?? writeClass !== 'workspace';
}
