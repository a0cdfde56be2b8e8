// Connects the studio's windows with the debug server. A work may be many megabytes, so a window only reports that its
// work has changed, and sends it when a debug page asks.
import type { PublishedStory } from '../../bridge/extensions.ts';
import { resolvePlayerSourceDir } from '../../pipeline/playerBuild.ts';
import type { DesktopRuntime, DesktopWindow } from '../../runtime/index.ts';
import type { DebugServer } from './server.ts';

const STORY_TIMEOUT_MS = 15_000;

export class DebugBench {
  #server: DebugServer | undefined;
  /** The revision of each window's open work. The work that changed last is at the end. */
  readonly #revisions = new Map<DesktopWindow, string>();
  readonly #seen = new WeakSet<DesktopWindow>();

  constructor(private readonly runtime: DesktopRuntime) {}

  registerHandlers(): void {
    const { channels } = this.runtime;
    channels.handle('ext-debug:get-info', () => {
      const server = this.#server;
      return server ? { port: server.port, token: server.token, url: server.url } : null;
    });
    channels.listen('ext-debug:story-revised', (from, revision) => {
      if (!this.#seen.has(from)) from.on('closed', () => this.#revisions.delete(from));
      this.#seen.add(from);
      this.#revisions.delete(from);
      if (typeof revision !== 'string') return;
      this.#revisions.set(from, revision);
      this.#server?.emitStory(revision);
    });
  }

  /** Starts the debug server. A failure is only logged, since the studio works without it. */
  async start(): Promise<void> {
    try {
      const distDir = resolvePlayerSourceDir(this.runtime.app);
      const { startExtDebugServer } = await import('./server.ts');
      const server = await startExtDebugServer({ distDir, getStory: () => this.#askForStory() });
      this.#server = server;
      process.once('exit', () => void server.stop());
      console.log(`[main] 扩展调试台已启动：${new URL(server.url).origin}/`);
    } catch (error) {
      console.error('[main] 扩展调试台启动失败:', error);
    }
  }

  async #askForStory(): Promise<PublishedStory | null> {
    const window = [...this.#revisions.keys()].at(-1);
    if (!window) return null;
    return new Promise((resolve) => {
      const settle = (story: PublishedStory | null) => {
        clearTimeout(timer);
        stopListening();
        resolve(typeof story?.revision === 'string' && story.snapshot ? story : null);
      };
      const timer = setTimeout(settle, STORY_TIMEOUT_MS, null);
      const stopListening = this.runtime.channels.listen('ext-debug:story-changed', (from, story) => {
        if (from === window) settle(story as PublishedStory | null);
      });
      window.send('ext-debug:story-wanted');
    });
  }
}
