/*
 * Runs one StageTrial at a time for the studio's stage editor. An init message replaces the trial,
 * later messages update or steer it, and a teardown ends it; with no trial, updates and transport
 * commands do nothing. What a trial reports goes back over the same link, marked with the ID of
 * the session that started it.
 */
import {
  STAGE_PREVIEW_PLAYER_SOURCE,
  STAGE_PREVIEW_SOURCE,
  STAGE_PREVIEW_VERSION,
  type StagePreviewCommand,
  type StagePreviewEvent,
} from '#core';
import { StageTrial, type StageTrialHost } from '../play/stageTrial.ts';
import type { StudioLink } from './studioLink.ts';

export interface StagePreviewPage extends Omit<StageTrialHost, 'tell'> {
  onTrial(trial: StageTrial | null): void;
}

/** Lets the studio's stage editor try its stage out on this page. */
export class StagePreviewBridge {
  readonly #studio: StudioLink;
  readonly #page: StagePreviewPage;
  #trial: StageTrial | null = null;

  constructor(studio: StudioLink, page: StagePreviewPage) {
    this.#studio = studio;
    this.#page = page;
    studio.listen((message) => {
      const { source, version } = message;
      if (source !== STAGE_PREVIEW_SOURCE || version !== STAGE_PREVIEW_VERSION) return;
      this.#receive(message as unknown as StagePreviewCommand & { sessionId: string });
    });
    // Goes out without an ID, as no session has started yet.
    this.#send({ type: 'PREVIEW_BRIDGE_READY' });
  }

  #send(event: StagePreviewEvent, sessionId?: string): void {
    const envelope = { source: STAGE_PREVIEW_PLAYER_SOURCE, version: STAGE_PREVIEW_VERSION };
    this.#studio.post({ ...envelope, ...event, ...(sessionId !== undefined && { sessionId }) });
  }

  #receive(message: StagePreviewCommand & { sessionId: string }): void {
    switch (message.type) {
      case 'INIT_STAGE_PREVIEW':
        return this.#begin(message.payload, message.sessionId);
      case 'UPDATE_STAGE_PREVIEW':
        return this.#trial?.update(message.payload);
      case 'PREVIEW_TRANSPORT':
        return this.#trial?.command(message.action, message.revision, message.videoTime);
      case 'PREVIEW_TEARDOWN':
        return this.#end();
    }
  }

  #begin(payload: Parameters<StageTrial['update']>[0], sessionId: string): void {
    this.#end();
    // The ID is bound here and not kept in a field, so a late report from a replaced trial still
    // carries its own ID.
    const tell = (event: StagePreviewEvent) => this.#send(event, sessionId);
    const trial = new StageTrial(payload, { ...this.#page, tell });
    this.#trial = trial;
    this.#page.onTrial(trial);
    // After a failed load the trial stays in place until the next init or teardown.
    trial.load().catch((error: Error) => tell({ type: 'PREVIEW_ERROR', message: error.message }));
  }

  #end(): void {
    this.#trial?.dispose();
    this.#trial = null;
    this.#page.onTrial(null);
  }
}
