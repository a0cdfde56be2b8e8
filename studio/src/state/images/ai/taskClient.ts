/** The backend runs its picture models as paid tasks, submitted under a model key and polled until they end. */
import { isPlainObject } from '#schema';
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { isOutage } from '#studio/auth/outage.ts';
import { dispatchCreditsLocked, parseRequiredCredits } from '#studio/auth/top-up/creditsLocked.ts';
import { type TextValues, translate } from '#studio/i18n/language.tsx';

// The waiting time is the sum of the pauses, so that the time in which the computer sleeps doesn't count.
const LONGEST_WAIT_MS = 15 * 60_000;
/** An unreachable backend gets this many polls, even after the time is up, since a paid result may be ready. */
const LONGEST_SILENCE = 6;
/** The tries together last for a minute, so that they outlast a restart of the backend. */
const RESULT_TRIES = 24;
const RESULT_PAUSE_MS = 2500;

export type Fields = Record<string, unknown>;

export interface TaskAnswer {
  ok: boolean;
  status: number;
  /** The answer's fields; empty for a body that is not a JSON record. */
  fields: Fields;
}

export interface TaskKind {
  modelKey: string;
  /** The task's name, for error messages when the backend gives no reason. */
  name: () => string;
  /** The pause after a poll, by the number of polls before it. */
  pauseMs: (polls: number) => number;
}

export const pollIntervalMs = (polls: number, longest = 10_000): number =>
  polls < 8 ? 2500 : polls < 20 ? 5000 : longest;

export const textOf = (value: unknown): string | undefined => (typeof value === 'string' && value ? value : undefined);

export const textsOf = (list: unknown): string[] => (Array.isArray(list) ? list.flatMap((v) => textOf(v) ?? []) : []);

/** Models report errors in `error`. The billing account and outages report them in `message`. */
export const failureOf = ({ error, message }: Fields, otherwise: string): Error =>
  new Error(textOf(error) ?? textOf(message) ?? otherwise);

const text = (key: string, fallback: string, values?: TextValues) =>
  translate(`canvas.image_node.ai_task.${key}`, fallback, values);

export const taskFailure = ({ name }: TaskKind, status: Fields): Error =>
  failureOf(status, text('failed', '{task}失败', { task: name() }));

/** Calls the task service: by POST when there is a body, else by GET. */
export async function callTasks(path: string, body?: Fields): Promise<TaskAnswer> {
  const post = body && { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) };
  const response = await fetch(`${API_BASE}/api/media-edit/ai-tasks/${path}`, { credentials: 'include', ...post });
  const parsed: unknown = await response.json().catch(() => null);
  return { ok: response.ok, status: response.status, fields: isPlainObject(parsed) ? parsed : {} };
}

export async function submitTask({ modelKey, name }: TaskKind, request: Fields): Promise<string> {
  const { ok, status, fields } = await callTasks(modelKey, request);
  const taskId = ok && textOf(fields.taskId);
  if (status === 402 || fields.code === 'INSUFFICIENT_CREDITS') dispatchCreditsLocked(parseRequiredCredits(fields));
  if (!taskId) throw failureOf(fields, text('submit_failed', '{task}任务提交失败', { task: name() }));
  return taskId;
}

export interface Following {
  signal?: AbortSignal | undefined;
  onStatus?: ((status: Fields) => void) | undefined;
}

/** Whether a failure is temporary: the backend is unreachable, restarting or overloaded. */
const isPassing = ({ status }: { status: number }) => isOutage({ status }) || [429, 502, 503].includes(status);

/** Fetches a result file of a finished task. It is already paid for, so temporary failures are retried for a while. */
export async function fetchResult(url: string): Promise<Response> {
  for (let tries = 0; tries < RESULT_TRIES; tries++) {
    const response = await fetch(url).catch(() => undefined);
    if (response && !isPassing(response)) return response;
    await new Promise((resolve) => setTimeout(resolve, RESULT_PAUSE_MS));
  }
  return fetch(url);
}

/** Polls a task until it has finished, and returns its status. Temporary failures are ignored: the task is paid for. */
export async function pollTask(kind: TaskKind, taskId: string, { signal, onStatus }: Following): Promise<Fields> {
  const { modelKey, name, pauseMs } = kind;
  for (let [polls, waited, silence] = [0, 0, 0]; ; polls++) {
    const answer = await callTasks(`${modelKey}?taskId=${encodeURIComponent(taskId)}`).catch(() => undefined);
    signal?.throwIfAborted();
    silence++;
    if (answer && !isPassing(answer)) {
      silence = 0;
      const { ok, fields } = answer;
      if (!ok) throw failureOf(fields, text('status_failed', '查询{task}任务失败', { task: name() }));
      onStatus?.(fields);
      if (fields.status === 'SUCCESS') return fields;
      if (fields.status === 'FAILURE' || fields.status === 'CANCELLED') throw taskFailure(kind, fields);
    }
    if (waited > LONGEST_WAIT_MS && (silence === 0 || silence >= LONGEST_SILENCE)) {
      const timedOut = '{task}等待超时，任务 {taskId} 可能仍在运行，请稍后重试';
      throw new Error(text('timed_out', timedOut, { task: name(), taskId }));
    }
    const pause = pauseMs(polls);
    await new Promise((resolve) => setTimeout(resolve, pause));
    waited += pause;
    signal?.throwIfAborted();
  }
}
