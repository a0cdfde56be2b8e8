import type { KnownWork } from '../bridge/records.ts';
import type { DesktopWindow } from '../runtime/index.ts';
import type { StudioWindows } from '../windows.ts';

export interface WorkspaceState {
  /** "opening" while an outside client creates or opens a work in the window. */
  status: 'home' | 'opening' | 'ready';
  projectRoot: string | null;
  title: string | null;
  /** How often the window's work has been set. */
  revision: number;
}

const AT_HOME: WorkspaceState = { status: 'home', projectRoot: null, title: null, revision: 0 };

/** Which work each studio window shows, as its page reports it. Outside clients work in the window last focused. */
export class WorkspaceRegistry {
  readonly #states = new WeakMap<DesktopWindow, WorkspaceState>();
  readonly #workKeys = new WeakMap<DesktopWindow, string | null>();

  constructor(private readonly windows: Pick<StudioWindows, 'lastFocusedWindow' | 'allWindows'>) {}

  get activeWindow(): DesktopWindow | null {
    const window = this.windows.lastFocusedWindow;
    return window && !window.isDestroyed ? window : null;
  }

  activeState(): WorkspaceState {
    return this.#stateOf(this.activeWindow);
  }

  /** Returns what a client now knows: the window's work, or still the last one if none is open. */
  knownAfter(known: KnownWork | null = null, window = this.activeWindow): KnownWork | null {
    const { projectRoot, title } = this.#stateOf(window);
    if (!window || !projectRoot) return known;
    const workKey = this.#workKeys.get(window) ?? null;
    return { ...(known?.workKey === workKey && known), projectRoot, title, workKey };
  }

  /** The window, other than the active one, that shows the work. */
  findOtherWindow(projectRoot: string): DesktopWindow | undefined {
    const others = [...this.windows.allWindows].filter((window) => window !== this.activeWindow);
    return others.find((window) => this.#stateOf(window).projectRoot === projectRoot);
  }

  setProject(
    window: DesktopWindow,
    projectRoot: string | null,
    title: string | null,
    workKey: string | null = null,
  ): void {
    this.#workKeys.set(window, workKey);
    const revision = this.#stateOf(window).revision + 1;
    this.#set(window, { status: projectRoot ? 'ready' : 'home', projectRoot, title, revision });
  }

  async whileOpening<Result>(window: DesktopWindow, work: () => Promise<Result>): Promise<Result> {
    this.#set(window, { ...this.#stateOf(window), status: 'opening' });
    try {
      return await work();
    } finally {
      const state = this.#stateOf(window);
      this.#set(window, { ...state, status: state.projectRoot ? 'ready' : 'home' });
    }
  }

  #set(window: DesktopWindow, state: WorkspaceState): void {
    // A reloaded page has no work, but reports that only later.
    if (!this.#states.has(window)) window.on('page-left', () => this.setProject(window, null, null));
    this.#states.set(window, state);
  }

  #stateOf(window: DesktopWindow | null): WorkspaceState {
    return (window && this.#states.get(window)) ?? AT_HOME;
  }
}
