// One instance per user-data folder. A later launch hands its arguments to the first, and must then quit.
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Socket } from 'node:net';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Launch } from './index.ts';
import { StartError } from './startError.ts';

/** Marks the end of a launch's message. Closing the connection can't: Windows' pipes close both ways at once. */
const END = '\n';

/** Longer than an instance takes to answer when busy, or to exit. */
const LONGEST_SILENCE_MS = 10_000;

/** A launch that holds the guard file longer than this counts as dead. */
const GUARD_LIFE_MS = 5000;

export interface InstanceLock {
  /** The instance is ending: launches wait from now on, and one of them takes the lock after its release. */
  refuseLaunches(): void;
  release(): void;
}

/** Holds the process id of the running instance, so that it can be ended while it hangs. */
const PROCESS_FILE = 'instance.pid';

/** Null if another instance has taken this launch's arguments. If that one hangs, `onSilence` may end it. */
export async function takeInstanceLock(
  userDataFolder: string,
  onLaunch: (launch: Launch) => void,
  onSilence: (processId: number) => unknown = () => undefined,
  launch: Launch = { argv: process.argv, workingFolder: process.cwd() },
): Promise<InstanceLock | null> {
  try {
    // Closed to other users: the socket inside receives sign-in codes.
    mkdirSync(userDataFolder, { recursive: true, mode: 0o700 });
    const lock = await lockFolder(userDataFolder, onLaunch, launch, onSilence);
    if (lock) writeFileSync(join(userDataFolder, PROCESS_FILE), String(process.pid));
    return lock;
  } catch (error) {
    throw new StartError(`The studio can't open its settings folder: ${(error as Error).message}`);
  }
}

async function lockFolder(
  folder: string,
  onLaunch: (launch: Launch) => void,
  launch: Launch,
  onSilence: (processId: number) => unknown,
): Promise<InstanceLock | null> {
  const address = socketAddress(folder);
  const tellOfSilence = async () => {
    try {
      await onSilence(Number(readFileSync(join(folder, PROCESS_FILE), 'utf8')));
    } catch (error) {
      console.warn('[main] The studio that hangs could not be ended:', error);
    }
  };
  const guard = join(folder, 'instance.lock');
  for (;;) {
    const lock = await listen(address, onLaunch);
    if (lock) return lock;
    if (await handOver(address, launch, tellOfSilence)) return null;

    // The first instance has ended. Only one successor may clear its socket away.
    try {
      writeFileSync(guard, '', { flag: 'wx' });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      const since = statSync(guard, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
      if (Date.now() - since > GUARD_LIFE_MS) rmSync(guard, { force: true });
      await sleep(20);
      continue;
    }
    try {
      if (await handOver(address, launch, tellOfSilence)) return null;
      if (process.platform !== 'win32') rmSync(address, { force: true });
      const successor = await listen(address, onLaunch);
      if (successor) return successor;
    } finally {
      rmSync(guard, { force: true });
    }
  }
}

function socketAddress(userDataFolder: string): string {
  if (process.platform !== 'win32') return join(userDataFolder, 'instance.sock');
  const name = createHash('sha256').update(resolve(userDataFolder)).digest('hex').slice(0, 24);
  return `\\\\.\\pipe\\vantoro-studio-${name}`;
}

function listen(address: string, onLaunch: (launch: Launch) => void): Promise<InstanceLock | null> {
  return new Promise((done, fail) => {
    let isEnding = false;
    const unanswered: Socket[] = [];
    const server = createServer((socket) => {
      let text = '';
      socket.setEncoding('utf8');
      // A launch that ends in the middle of its message is ignored.
      socket.on('error', () => {});
      socket.on('data', (part) => {
        text += String(part);
        if (!text.endsWith(END)) return;
        if (isEnding) return void unanswered.push(socket);
        socket.end('taken');
        const launch = readLaunch(text);
        if (launch) onLaunch(launch);
      });
    });
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') done(null);
      else fail(error);
    });
    server.listen(address, () => {
      server.unref();
      done({
        refuseLaunches: () => void (isEnding = true),
        release() {
          server.close();
          for (const socket of unanswered) socket.destroy();
        },
      });
    });
  });
}

function readLaunch(text: string): Launch | null {
  try {
    return JSON.parse(text) as Launch;
  } catch {
    return null;
  }
}

function handOver(address: string, launch: Launch, onSilence: () => unknown): Promise<boolean> {
  return new Promise((done) => {
    let answer = '';
    const socket = connect(address, () => socket.write(JSON.stringify(launch) + END));
    const wait = () => setTimeout(() => void askWhileSilent(), LONGEST_SILENCE_MS);
    let timer = wait();
    const askWhileSilent = async () => {
      await onSilence();
      if (!socket.destroyed) timer = wait();
    };
    const end = (isTaken: boolean) => {
      clearTimeout(timer);
      done(isTaken);
    };
    socket.on('data', (part) => (answer += part.toString()));
    socket.on('error', () => end(false));
    socket.on('close', () => end(answer === 'taken'));
  });
}
