/*
 * Passes star-map data and view commands from the studio to the page, and sends the chart's events
 * back. Init and props messages both go through one WorkReceiver, which gives a snapshot or
 * nothing; with nothing, the bridge announces itself again and leaves the page's chart as it was.
 * The ID of the latest such message marks what is sent afterwards.
 */
import {
  PLAYER_BRIDGE_SOURCE,
  type SentStarChart,
  type StarChartCommand,
  type StarChartEvent,
  type StarChartProps,
  STUDIO_BRIDGE_SOURCE,
  STUDIO_BRIDGE_VERSION,
  WORK_CHANGES,
  WorkReceiver,
} from '#core';
import { setLocalPathResolver } from '#schema';
import { projectFiles } from '../host/assetAddresses.ts';
import type { StudioLink } from './studioLink.ts';

export interface StarChartPageHost {
  onProps(props: StarChartProps): void;
  onView(command: 'fitView' | 'zoomIn' | 'zoomOut' | 'resetZoom'): void;
}

/** Lets the studio's star-map viewport show and arrange the chart on this page. */
export class StarChartBridge {
  readonly #studio: StudioLink;
  readonly #host: StarChartPageHost;
  readonly #work = new WorkReceiver();
  #sessionId = '';

  constructor(studio: StudioLink, host: StarChartPageHost) {
    this.#studio = studio;
    this.#host = host;
    studio.listen((message) => {
      const { source, version } = message;
      if (source !== STUDIO_BRIDGE_SOURCE || version !== STUDIO_BRIDGE_VERSION) return;
      this.#receive(message as unknown as StarChartCommand & { sessionId: string });
    });
    this.send({ type: 'STARCHART_READY', capabilities: [WORK_CHANGES] });
  }

  send(event: StarChartEvent): void {
    const envelope = { source: PLAYER_BRIDGE_SOURCE, version: STUDIO_BRIDGE_VERSION };
    // The ID is empty until the first init or update, so the first STARCHART_READY goes out
    // without one.
    this.#studio.post({ ...envelope, ...event, ...(this.#sessionId && { sessionId: this.#sessionId }) });
  }

  #receive(message: StarChartCommand & { sessionId: string }): void {
    switch (message.type) {
      case 'INIT_STARCHART':
        // Set before the page gets its props. A props update doesn't set it again, so it goes on
        // using the root from the last init.
        setLocalPathResolver(projectFiles(message.projectRoot));
        return this.#take(message, message.sessionId);
      case 'UPDATE_STARCHART_PROPS':
        return this.#take(message, message.sessionId);
      case 'STARCHART_FIT_VIEW':
        return this.#host.onView('fitView');
      case 'STARCHART_ZOOM_IN':
        return this.#host.onView('zoomIn');
      case 'STARCHART_ZOOM_OUT':
        return this.#host.onView('zoomOut');
      case 'STARCHART_RESET_ZOOM':
        return this.#host.onView('resetZoom');
    }
  }

  #take(chart: SentStarChart, sessionId: string): void {
    this.#sessionId = sessionId;
    const snapshot = this.#work.take(chart);
    // The snapshot comes last, so it replaces a field of that name in the message.
    if (snapshot) this.#host.onProps({ ...chart, snapshot });
    else this.send({ type: 'STARCHART_READY', capabilities: [WORK_CHANGES] });
  }
}
