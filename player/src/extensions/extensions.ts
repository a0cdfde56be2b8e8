import { insist } from '../host/insist.ts';
import { replanWithout, type Work } from '../host/work.ts';
import { ordinaryExtension, type PlacedView } from './placing.ts';
import type { RunningExtensions } from './running.ts';
import type { Player } from './sdk/player.ts';
import type { MountedView, ViewSituation } from './viewProps.ts';

/** The extensions of one session or preview. The code that runs them loads with the first extension that is needed. */
export class Extensions {
  readonly #connect: () => Promise<Player>;
  readonly #onFailure: () => void;
  /** The editions that failed to load or activate. */
  readonly #failed = new Set<string>();
  #running: Promise<RunningExtensions> | undefined;
  #isDisposed = false;

  constructor(connect: () => Promise<Player>, onFailure: () => void = () => undefined) {
    this.#connect = connect;
    this.#onFailure = onFailure;
  }

  #run(): Promise<RunningExtensions> {
    this.#running ??= Promise.all([insist(() => import('./running.ts')), this.#connect()])
      .then(([{ RunningExtensions }, player]) => new RunningExtensions(player, (...failure) => this.#fail(...failure)))
      .catch((error: unknown) => {
        // The next call tries again.
        this.#running = undefined;
        throw error;
      });
    return this.#running;
  }

  #fail(edition: string, error: unknown): void {
    if (this.#isDisposed || this.#failed.has(edition)) return;
    console.error(`扩展 ${edition.slice(0, edition.lastIndexOf('@'))} 无法装载，已跳过：`, error);
    this.#failed.add(edition);
    this.#onFailure();
  }

  /**
   * Activates the work's ordinary extensions and releases those that it no longer has. An extension that fails is left
   * out. Rejects only if a file of the player itself doesn't arrive.
   */
  async load({ plan }: Work): Promise<void> {
    if (plan.ordinary.length > 0 || this.#running) await (await this.#run()).follow(plan);
  }

  /** The work, planned without the extensions that failed. The player's own parts may replace their views. */
  withoutFailed(work: Work): Work {
    const records = work.snapshot.runtimeExtensions ?? [];
    const failed = records.filter((record) => this.#failed.has(ordinaryExtension(record).edition));
    return failed.length > 0 ? replanWithout(work, failed) : work;
  }

  async mount(placed: () => PlacedView, situation: ViewSituation): Promise<MountedView> {
    const { extension, view } = placed();
    const instance = (await this.#run()).instanceOf(extension);
    return instance.mount(view.id, placed, situation);
  }

  dispose(): void {
    this.#isDisposed = true;
    // A failure to load was already reported to the callers that waited for it.
    this.#running?.then((running) => running.dispose()).catch(() => undefined);
  }
}
