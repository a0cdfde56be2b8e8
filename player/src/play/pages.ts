import { OFFICIAL_SURFACE_CHAPTERS, OFFICIAL_SURFACE_STARMAP } from '#schema';
import {
  coversStory,
  findAgain,
  findEscapeDialog,
  findStarMap,
  findSurface,
  type Surface,
  withSurface,
} from '../extensions/surfaces.ts';
import type { Scenery } from './scenery.ts';

/** The playback bar may hide once a scene has played this long without a movement of the viewer. */
const BAR_REST_SEC = 3;

interface PagesHost {
  /** Called after every change of the pages: the story waits while one covers it. */
  onCover(isCovered: boolean): void;
  onWarning(message: string): void;
}

/** What lies over the story: pages, the question before leaving, and the controls that come and go. */
export class Pages {
  readonly #scenery: Scenery;
  readonly #host: PagesHost;
  /** Seconds of playing since the viewer's last movement. */
  #calm = 0;
  /** Whether the controls are hidden because a page was closed, not because the viewer or an extension hid them. */
  #areAway = false;

  constructor(scenery: Scenery, host: PagesHost) {
    this.#scenery = scenery;
    this.#host = host;
  }

  open(surfaceId: string, askedBy?: string): void {
    this.#open(findSurface(this.#scenery.work.plan, surfaceId, askedBy), surfaceId);
  }

  openStarMap(): void {
    this.#open(findStarMap(this.#scenery.work.plan), OFFICIAL_SURFACE_STARMAP);
  }

  /** Opens the list of chapters, or the star map in a work without one. */
  openChapters(): void {
    const { plan } = this.#scenery.work;
    this.#open(findSurface(plan, OFFICIAL_SURFACE_CHAPTERS) ?? findStarMap(plan), OFFICIAL_SURFACE_STARMAP);
  }

  #open(surface: Surface | undefined, surfaceId: string): void {
    // The studio tells authors that notices end when the star chart opens.
    if (surface?.id === OFFICIAL_SURFACE_STARMAP) this.#scenery.toasts = [];
    if (surface) this.#show(withSurface(this.#scenery.surfaces, surface));
    else this.#host.onWarning(`作品里没有可以打开的页面「${surfaceId}」`);
  }

  close(surfaceId = this.#scenery.surfaces.at(-1)?.id): void {
    this.#show(this.#scenery.surfaces.filter(({ id }) => id !== surfaceId));
  }

  toggleStarMap(): void {
    const surface = findStarMap(this.#scenery.work.plan);
    if (surface && this.#scenery.surfaces.some(({ id }) => id === surface.id)) this.close(surface.id);
    else this.openStarMap();
  }

  closeAll(): void {
    this.#scenery.asksToLeave = false;
    this.#show([]);
  }

  /** After an edit, keeps open the pages that the work still has. */
  refresh(): void {
    this.#show(findAgain(this.#scenery.work.plan, this.#scenery.surfaces));
  }

  /** Closes whatever is on top. If nothing is open during play, asks whether to leave. */
  escape(): void {
    const scenery = this.#scenery;
    if (scenery.asksToLeave) return this.stay();
    if (scenery.surfaces.length > 0) return this.close();
    if (scenery.phase !== 'playing') return;
    const own = findEscapeDialog(scenery.work);
    if (own) return this.#open(own, own.id);
    scenery.asksToLeave = true;
    this.#tell();
  }

  stay(): void {
    this.#scenery.asksToLeave = false;
    this.#tell();
  }

  #show(surfaces: readonly Surface[]): void {
    const scenery = this.#scenery;
    const hasClosed = scenery.surfaces.length > 0 && surfaces.length === 0;
    // A paused film needs its play button, so the controls come back.
    if (hasClosed) {
      scenery.hasControls = scenery.isPaused || scenery.work.snapshot.main.controlsAfterSurface === 'restore-on-return';
      this.#areAway = !scenery.hasControls;
    }
    scenery.surfaces = surfaces;
    this.#tell();
  }

  #tell(): void {
    this.#host.onCover(this.#scenery.surfaces.some(coversStory) || this.#scenery.asksToLeave);
  }

  // ---- The controls

  showControls(): void {
    if (this.#scenery.boot.completed && this.#scenery.surfaces.length === 0) this.#scenery.hasControls = true;
    this.wakeBar();
  }

  hideControls(): void {
    this.#scenery.hasControls = false;
    this.#areAway = false;
  }

  /** Shows the controls again that have gone with a closed page. */
  bringControlsBack(): void {
    if (this.#areAway) this.showControls();
  }

  wakeBar(): void {
    this.#calm = 0;
    this.#scenery.isBarResting = false;
  }

  /** Lets the playback bar hide once the viewer hasn't moved for a few seconds. */
  calmDown(seconds: number): void {
    this.#calm += seconds;
    this.#scenery.isBarResting = this.#calm > BAR_REST_SEC;
  }
}
