/** The studio's end of the connection to a page that shows one module of the player. */
import {
  computeStoryRevision,
  type ModuleAddress,
  type ModuleHostCommand,
  parsePreviewEvent,
  PREVIEW_BRIDGE_VERSION,
  WorkSender,
} from '#core';
import type { PloqSnapshot } from '#schema';
import type { PreviewHostBridge } from '#studio/core-api/previewHost.ts';
import { projectSnapshotForPlayback } from '#studio/layout/simulator/StorySession.ts';
import { linkToPlayer, newMessageId } from './playerLink.ts';

const CAPTURE_TIMEOUT_MS = 3000;

interface Listeners {
  onReady?: () => void;
  onMount?: (address: ModuleAddress) => void;
  /** Called when the module is drawn, or when the page shows why it can't be. */
  onDrawn?: () => void;
}

export class ModuleHostClient implements PreviewHostBridge {
  readonly #link;
  readonly #projectRoot: string | null;
  readonly #listeners: Listeners;
  readonly #captures = new Map<string, (description: object | null) => void>();
  #isReady = false;
  readonly #work = new WorkSender();
  #hasStory = false;
  /** The revision of the page's story; undefined once the story was edited. */
  #revision: string | undefined;
  #address: ModuleAddress | null = null;
  #view: ReturnType<PreviewHostBridge['getMountedView']> = null;

  constructor(frame: HTMLIFrameElement, projectRoot: string | null, listeners: Listeners = {}) {
    this.#projectRoot = projectRoot;
    this.#listeners = listeners;
    this.#link = linkToPlayer<ModuleHostCommand>(frame, {
      sessionPrefix: 'preview',
      version: PREVIEW_BRIDGE_VERSION,
      onMessage: (message) => this.#receive(message),
    });
  }

  isReady = () => this.#isReady;
  getMountedAddress = () => this.#address;
  getMountedView = () => this.#view;
  dispatchEscape = () => this.#link.post({ type: 'DISPATCH_ESCAPE' });
  destroy = () => this.#link.close();

  patchStory = (work: PloqSnapshot): string => {
    const revision = computeStoryRevision(work);
    // Sends nothing before the page listens, since the story would be lost.
    if (this.#isReady && revision !== this.#revision) this.#sendStory(work, revision);
    return revision;
  };

  /** Sends an edit without computing its revision: only tools need the revision, and it takes long for a large work. */
  followStory = (work: PloqSnapshot): void => {
    if (this.#hasStory && !this.#work.sendsWhole) this.#sendStory(work);
    else this.patchStory(work);
  };

  #sendStory(work: PloqSnapshot, revision?: string): void {
    this.#hasStory = true;
    this.#revision = revision;
    const sent = this.#work.next(projectSnapshotForPlayback(work, this.#projectRoot));
    this.#link.post({ type: 'PATCH_STORY', ...(revision && { revision }), ...sent });
  }

  mountModule = (address: ModuleAddress): void => {
    this.#address = address;
    this.#view = null;
    this.#listeners.onMount?.(address);
    this.#link.post({ type: 'MOUNT_MODULE', address, ...(this.#projectRoot && { projectRoot: this.#projectRoot }) });
  };

  /** Changes the settings of a shown module. The page ignores the change if it shows another module by then. */
  updateModuleProps = (address: ModuleAddress, patch: Record<string, unknown>): void =>
    this.#link.post({ type: 'UPDATE_MODULE_PROPS', address, patch });

  capture = async (timeoutMs = CAPTURE_TIMEOUT_MS): Promise<object | null> => {
    if (!this.#address) return null;
    const requestId = newMessageId('capture');
    const answer = new Promise<object | null>((resolve) => this.#captures.set(requestId, resolve));
    const timer = setTimeout(() => this.#captures.get(requestId)?.(null), timeoutMs);
    this.#link.post({ type: 'CAPTURE_REQUEST', requestId, address: this.#address });
    const description = await answer;
    clearTimeout(timer);
    this.#captures.delete(requestId);
    return description;
  };

  #receive(message: Record<string, unknown>): void {
    const event = parsePreviewEvent(message);
    if (event?.type === 'PREVIEW_READY') {
      this.#isReady = true;
      this.#revision = undefined;
      this.#work.startAnew(message);
      this.#listeners.onReady?.();
    } else if (event?.type === 'MODULE_EVENT') {
      if (event.phase === 'mounted' || event.phase === 'error') this.#listeners.onDrawn?.();
    } else if (event?.type === 'VIEW_MOUNTED') {
      const { extensionId, viewId, slot } = event;
      this.#view = { extensionId, viewId, slot };
    } else if (event?.type === 'CAPTURE_RESULT') {
      this.#captures.get(event.requestId)?.(event.dto);
    }
  }
}
