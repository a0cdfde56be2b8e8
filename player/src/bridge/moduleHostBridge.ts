import {
  isModuleAddress,
  type ModuleAddress,
  type ModuleHostCommand,
  PLAYER_BRIDGE_SOURCE,
  PREVIEW_BRIDGE_VERSION,
  PREVIEW_EXIT_NOTICE,
  type PreviewEvent,
  STUDIO_BRIDGE_SOURCE,
  WORK_CHANGES,
  WorkReceiver,
} from '#core';
import { type PloqSnapshot, setLocalPathResolver } from '#schema';
import { projectFiles } from '../host/assetAddresses.ts';
import type { StudioLink } from './studioLink.ts';

export interface ModulePageHost {
  onStory(snapshot: PloqSnapshot): void;
  /** Shows the module at the address. Undefined: shows no module. */
  onMount(address: ModuleAddress | undefined): void;
  /** Merges `patch` into the settings of the view at the address. */
  onPatch(address: ModuleAddress, patch: Record<string, unknown>): void;
  onEscape(): void;
  /** Describes the shown module once it is drawn, or after 2 s. */
  describe(): Promise<object>;
}

const READY = { type: 'PREVIEW_READY', capabilities: [WORK_CHANGES] } as const;
type Unsigned<Event> = Event extends unknown ? Omit<Event, 'sessionId'> : never;

/** Lets the studio's skin preview show one module of the player on this page. */
export class ModuleHostBridge {
  readonly #studio: StudioLink;
  readonly #host: ModulePageHost;
  readonly #work = new WorkReceiver();
  /** The studio drops events without a session id, so this id serves until the studio has sent its own. */
  #sessionId = 'preview-host';

  constructor(studio: StudioLink, host: ModulePageHost) {
    this.#studio = studio;
    this.#host = host;
    studio.listen((message) => {
      if (message.source !== STUDIO_BRIDGE_SOURCE || message.version !== PREVIEW_BRIDGE_VERSION) return;
      if (typeof message.sessionId === 'string') this.#sessionId = message.sessionId;
      this.#receive(message as ModuleHostCommand);
    });
    this.send(READY);
  }

  send(event: Unsigned<PreviewEvent>): void {
    const envelope = { source: PLAYER_BRIDGE_SOURCE, version: PREVIEW_BRIDGE_VERSION, sessionId: this.#sessionId };
    this.#studio.post({ ...envelope, ...event });
  }

  tellExit(): void {
    this.#studio.post({ type: PREVIEW_EXIT_NOTICE });
  }

  #receive(command: ModuleHostCommand): void {
    switch (command.type) {
      case 'PATCH_STORY': {
        const snapshot = this.#work.take(command);
        return snapshot ? this.#host.onStory(snapshot) : this.send(READY);
      }
      case 'MOUNT_MODULE':
        setLocalPathResolver(projectFiles(command.projectRoot));
        return this.#host.onMount(isModuleAddress(command.address) ? command.address : undefined);
      case 'UPDATE_MODULE_PROPS':
        return this.#host.onPatch(command.address, command.patch);
      case 'UNMOUNT':
        return this.#host.onMount(undefined);
      case 'DISPATCH_ESCAPE':
        return this.#host.onEscape();
      case 'CAPTURE_REQUEST':
        return void this.#host
          .describe()
          .then((dto) => this.send({ type: 'CAPTURE_RESULT', requestId: command.requestId, dto }));
    }
  }
}
