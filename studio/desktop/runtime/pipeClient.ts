// Client of the browser's debugging protocol over its pipe: descriptor 3 carries commands, 4 answers and events,
// each message one JSON text ended by a zero byte.
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { CDPSession } from '@playwright/test';

/** The browser stops reading its pipe at a command above 100 MiB and may then outlive the main process. */
const MAX_COMMAND_LENGTH = 100 * 1024 * 1024 - 1024;

interface Message {
  id?: number;
  method: string;
  params: { sessionId?: string };
  sessionId?: string;
  result?: unknown;
  error?: { message: string };
}
interface Waiting {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The browser is gone or going, so no answer comes. */
export class BrowserGoneError extends Error {
  constructor(asked: string) {
    super(`${asked}: the browser is gone`);
  }
}

/** One attached target (a page, an embedded frame) or, without an id, the browser itself. */
export class Session {
  readonly events = new EventEmitter().setMaxListeners(0);
  readonly send: CDPSession['send'];
  readonly on: CDPSession['on'];

  constructor(client: PipeClient, id?: string) {
    this.send = ((method: string, params?: object) => client.send(method, params, id)) as CDPSession['send'];
    this.on = ((event: string, listener: () => void) => this.events.on(event, listener)) as unknown as CDPSession['on'];
  }

  /** Runs an expression as if the user had just clicked: opening windows and "beforeunload" need that. */
  async run<T>(expression: string): Promise<T> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Sends a command without waiting. Errors are ignored, since the page may be gone in the meantime. */
  readonly tell: (...command: Parameters<CDPSession['send']>) => void = (...command) => {
    this.send(...command).catch(() => {});
  };
}

export class PipeClient {
  readonly browser = new Session(this);
  /** Settles when the pipe has closed; the browser is then gone or going. */
  readonly closed: Promise<void>;
  private readonly sessions = new Map<string, Session>();
  private readonly waiting = new Map<number, Waiting>();
  private readonly commands: Writable;
  private parts: Buffer[] = [];
  private lastId = 0;

  constructor(process: ChildProcess) {
    this.commands = process.stdio[3] as Writable;
    const events = process.stdio[4] as Readable;
    // Errors are ignored: a pipe that breaks also closes, which is handled below.
    this.commands.on('error', () => {});
    events.on('error', () => {}).on('data', (chunk: Buffer) => this.read(chunk));
    this.closed = new Promise((resolve) => {
      events.once('close', () => {
        for (const call of this.waiting.values()) call.reject(new BrowserGoneError(call.method));
        this.waiting.clear();
        resolve();
      });
    });
  }

  session(id: string): Session {
    let session = this.sessions.get(id);
    if (!session) this.sessions.set(id, (session = new Session(this, id)));
    return session;
  }

  /** Prepares workers, and frames with a process of their own, before they run. */
  async prepareChildren(parent: Session, prepare: (child: Session, type: string) => Promise<unknown>): Promise<void> {
    parent.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const child = this.session(sessionId);
      void prepare(child, targetInfo.type)
        .catch(() => {})
        .then(() => child.tell('Runtime.runIfWaitingForDebugger'));
    });
    await parent.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  }

  send(method: string, params?: object, sessionId?: string): Promise<unknown> {
    const id = ++this.lastId;
    const text = JSON.stringify({ id, method, params, sessionId });
    if (text.length > MAX_COMMAND_LENGTH) return Promise.reject(new Error(`${method}: command too large`));
    if (!this.commands.writable) return Promise.reject(new BrowserGoneError(method));
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { method, resolve, reject });
      this.commands.write(`${text}\0`);
    });
  }

  private read(chunk: Buffer): void {
    let from = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, from)) {
      this.parts.push(chunk.subarray(from, end));
      const text = Buffer.concat(this.parts).toString('utf8');
      this.parts = [];
      from = end + 1;
      this.take(JSON.parse(text) as Message);
    }
    if (from < chunk.length) this.parts.push(chunk.subarray(from));
  }

  private take({ id, method, params, sessionId, result, error }: Message): void {
    if (id === undefined) {
      (sessionId ? this.session(sessionId) : this.browser).events.emit(method, params);
      if (method === 'Target.detachedFromTarget' && params.sessionId) this.sessions.delete(params.sessionId);
      return;
    }
    const call = this.waiting.get(id);
    this.waiting.delete(id);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }
}
