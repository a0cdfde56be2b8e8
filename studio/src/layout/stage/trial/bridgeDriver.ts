/*
 * Links the studio with a player page in a frame by window messages. A start goes out once there
 * is both a payload and an announcement from the page, whichever comes last. Updates and commands
 * before readiness are kept in the stored payload, which is replayed when the page reports ready.
 * Incoming messages are checked for source, origin, version and session before they reach
 * `receive`, and state reports also refresh the stored playhead, so a reloaded page starts where
 * the last one was.
 */
import {
  STAGE_PREVIEW_PLAYER_SOURCE,
  STAGE_PREVIEW_SOURCE,
  STAGE_PREVIEW_VERSION,
  type StagePreviewCommand,
  type StagePreviewEvent,
  type StagePreviewPayload,
} from '#core';
import { isPlainObject, type RawRecord } from '#schema';

/** Gives the time fields of messages their present names; the first version of the protocol had others. */
function healPreviewStageWireV1(message: RawRecord): RawRecord {
  // A record that already has the new name stays as it is: `{ time: 3 }` becomes `{ videoTime: 3
  // }`, but `{ time: 3, videoTime: 4 }` is unchanged.
  const renamed = (record: RawRecord, old: string, name: string): RawRecord => {
    const { [old]: value, ...rest } = record;
    return name in record || !(old in record) ? record : { ...rest, [name]: value };
  };
  let healed = renamed(message, 'time', 'videoTime');
  if (message.type === 'PREVIEW_STATE') healed = renamed(healed, 'elapsedTime', 'activeTime');
  return isPlainObject(message.payload)
    ? { ...healed, payload: renamed(message.payload, 'time', 'videoTime') }
    : healed;
}

const isTime = (value: number) => Number.isFinite(value) && value >= 0;

/** The studio's end of the connection to the player page in a frame. Each load of the page is a session of its own. */
export class StagePreviewBridgeDriver {
  readonly #frame: HTMLIFrameElement;
  readonly #receive: (event: StagePreviewEvent) => void;
  readonly #onReload: (() => void) | undefined;
  readonly #origin: string;
  readonly #listening = new AbortController();
  #sessionId = crypto.randomUUID();
  /** Counts the commands. A report from before the last command is outdated. */
  #revision = 0;
  #isAnnounced = false;
  #isInitialised = false;
  #isReady = false;
  #hasLoaded = false;
  /** Whether a new page has announced itself before the frame's load event. */
  #isAnnouncedEarly = false;
  /** The last payload, with the playhead's latest time and state. */
  #payload: StagePreviewPayload | undefined;

  constructor(frame: HTMLIFrameElement, receive: (event: StagePreviewEvent) => void, onReload?: () => void) {
    this.#frame = frame;
    this.#receive = receive;
    this.#onReload = onReload;
    const { protocol, origin } = new URL(frame.src, location.href);
    // The origin of a page such as `about:blank` is the text "null", which `postMessage` rejects
    // as a target. Such frames get '*', and `#hear` then skips its comparison of origins.
    this.#origin = /^https?:$/.test(protocol) ? origin : '*';
    // The controller itself serves as the options object: its `signal` property removes both
    // listeners when `destroy` aborts it.
    window.addEventListener('message', (event) => this.#hear(event), this.#listening);
    frame.addEventListener('load', () => this.#frameLoaded(), this.#listening);
  }

  update(payload: StagePreviewPayload): void {
    this.#payload = payload;
    if (!this.#isInitialised) this.#initialise();
    else if (this.#isReady) this.#send({ type: 'UPDATE_STAGE_PREVIEW', payload });
  }

  command(action: 'play' | 'pause' | 'seek', videoTime?: number): void {
    const asked = action === 'seek' ? { videoTime: videoTime ?? 0 } : { playing: action === 'play' };
    // Before readiness this is all that a command does: a seek to 3 and then a play leave
    // `videoTime: 3, playing: true` for `#accept` to replay. The revision stays as it was, because
    // no message went out.
    this.#payload &&= { ...this.#payload, ...asked };
    if (this.#isReady) this.#send({ type: 'PREVIEW_TRANSPORT', action, videoTime, revision: ++this.#revision });
  }

  destroy(): void {
    // Must come before the abort, after which `#send` does nothing.
    if (this.#isInitialised) this.#send({ type: 'PREVIEW_TEARDOWN' });
    this.#listening.abort();
  }

  #send(command: StagePreviewCommand): void {
    if (this.#listening.signal.aborted) return;
    const envelope = { source: STAGE_PREVIEW_SOURCE, version: STAGE_PREVIEW_VERSION, sessionId: this.#sessionId };
    this.#frame.contentWindow?.postMessage({ ...envelope, ...command }, this.#origin);
  }

  #initialise(): void {
    if (!this.#isAnnounced || !this.#payload) return;
    this.#isInitialised = true;
    this.#send({ type: 'INIT_STAGE_PREVIEW', payload: this.#payload });
  }

  #frameLoaded(): void {
    // Both flags are read before they are overwritten below. If the page announced itself before
    // its first load event, its start has already been sent; a new session here would start it
    // twice and make its replies to the first start count as foreign.
    const isFirstOfKnownPage = !this.#hasLoaded && this.#isAnnounced;
    const isAnnounced = this.#isAnnouncedEarly;
    this.#hasLoaded = true;
    this.#isAnnouncedEarly = false;
    if (isFirstOfKnownPage) return;
    this.#isAnnounced = isAnnounced;
    this.#isReady = this.#isInitialised = false;
    this.#revision = 0;
    this.#sessionId = crypto.randomUUID();
    this.#onReload?.();
    this.#initialise();
  }

  #hear({ data, source, origin }: MessageEvent<unknown>): void {
    if (source !== this.#frame.contentWindow || (this.#origin !== '*' && origin !== this.#origin)) return;
    if (!isPlainObject(data) || data.source !== STAGE_PREVIEW_PLAYER_SOURCE) return;
    if (data.version !== 1 && data.version !== STAGE_PREVIEW_VERSION) return;
    const event = (data.version === 1 ? healPreviewStageWireV1(data) : data) as StagePreviewEvent;
    // Handled before the session check, because a new page learns its session only from the start
    // message.
    if (event.type === 'PREVIEW_BRIDGE_READY') return this.#announced();
    if (this.#isInitialised && data.sessionId === this.#sessionId && this.#accept(event)) this.#receive(event);
  }

  #announced(): void {
    // A repeated announcement after the first load comes from the next page, whose load event is
    // still due; `#frameLoaded` then starts that page at once. Before the first load it changes
    // nothing.
    if (this.#isAnnounced) this.#isAnnouncedEarly = this.#hasLoaded;
    else {
      this.#isAnnounced = true;
      this.#initialise();
    }
  }

  #accept(event: StagePreviewEvent): boolean {
    const payload = this.#payload!;
    if (event.type === 'PREVIEW_LOADING') this.#isReady = false;
    else if (event.type === 'PREVIEW_READY') {
      if (this.#isReady) return false;
      // Set first, since `update` and `command` send only when ready. The two commands raise the
      // revision by two, so state reports from before the replay are dropped.
      this.#isReady = true;
      this.update(payload);
      this.command('seek', payload.videoTime);
      this.command(payload.playing ? 'play' : 'pause');
    } else if (event.type === 'PREVIEW_STATE') {
      const { videoTime, playing, activeTime, revision } = event;
      // After a seek and a play with revisions 1 and 2, a report with 1 is dropped and one with 2
      // is accepted.
      const isCurrent = Number.isSafeInteger(revision) && revision >= this.#revision;
      if (!isCurrent || !isTime(videoTime) || !isTime(activeTime) || typeof playing !== 'boolean') return false;
      this.#payload = { ...payload, videoTime, playing };
    }
    return true;
  }
}
