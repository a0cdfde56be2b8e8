// Kills ffmpeg and makensis when the studio ends; else they would go on for minutes. On Windows, the system does so.
import { type ChildProcess, spawn } from 'node:child_process';
import type { Writable } from 'node:stream';

/** Reads lines of process ids. Its input closes however the studio ends; then it kills the last line's processes. */
const WATCHER = 'while read -r line; do last=$line; done; [ -z "$last" ] || kill -9 $last';

const running = new Set<number>();
let watcherInput: Writable | undefined;

export function endWithStudio(child: ChildProcess): void {
  const { pid } = child;
  if (!pid || process.platform === 'win32') return;
  running.add(pid);
  tellWatcher();
  child.once('exit', () => {
    running.delete(pid);
    tellWatcher();
  });
}

function tellWatcher(): void {
  watcherInput ??= startWatcher();
  watcherInput.write(`${[...running].join(' ')}\n`);
}

function startWatcher(): Writable {
  const watcher = spawn('/bin/sh', ['-c', WATCHER], { stdio: ['pipe', 'ignore', 'ignore'], detached: true });
  const warn = (error: Error) => console.warn('[pipeline] 子进程看护不可用:', error);
  watcher.on('error', warn).unref();
  return watcher.stdin.on('error', warn);
}
