import type { Component, ComputedRef } from 'vue';
import type { RuntimeVueViewProps, StoryDataSource } from 'vts-runtime-sdk';
import type { PloqSnapshot } from '#schema';
import type { Work } from '../host/work.ts';
import type { PlacedView } from './placing.ts';
import type { Surface } from './surfaces.ts';

/** The props of official views that lie over the story. Like any view, they get only those that they declare. */
export interface SurfaceViewProps {
  work: PloqSnapshot;
  dataSource: StoryDataSource;
  resolveAsset: (reference: string) => string;
  navigation: Pick<RuntimeVueViewProps['navigation'], 'openSurface' | 'closeSurface'>;
  story: StoryMoves;
}

interface StoryMoves {
  /** Goes back to a visited node. */
  rewind(nodeId: string): void;
  restartChapter(chapterIndex: number): void;
}

/** What the views of extensions run in: a playing work, or the preview of one module. */
export interface SurfaceHost {
  readonly work: Work;
  readonly extensions: {
    load(work: Work): Promise<void>;
    mount(placed: () => PlacedView, situation: ViewSituation): Promise<MountedView>;
    dispose(): void;
  };
  /** The last surface is on top. */
  readonly surfaces: readonly Surface[];
  openSurface(surfaceId: string, askedBy?: string): void;
  /** Closes the surface on top when no id is given. */
  closeSurface(surfaceId?: string): void;
  readonly moves: StoryMoves;
  /** Called when a view can't be loaded. True: there is a newer export, and the page is being reloaded. */
  renew?(): Promise<boolean>;
  /** Reports a failure to the author who tries the work in the studio. The browser's console has it anyway. */
  tellFailure?(extensionOrView: string, error: unknown): void;
}

/** What official views get beyond the props of all views. */
export const officialProps = (host: SurfaceHost): Pick<SurfaceViewProps, 'work' | 'story'> => ({
  work: host.work.snapshot,
  story: {
    rewind: (nodeId) => host.moves.rewind(nodeId),
    restartChapter: (chapterIndex) => host.moves.restartChapter(chapterIndex),
  },
});

/** An extension that comes with the player, its views by their ids in the catalogue. */
export interface OfficialExtension {
  views: Record<string, Component>;
}

/** What `ViewFrame` tells about its view. */
export interface ViewSituation {
  isVisible: () => boolean;
  /** Draws a "hudItem" view's button, not its popup. */
  mode: 'button' | undefined;
  /** For an interaction view: the execution that it belongs to, which may be over when the view's code arrives. */
  nodeExecutionId?: string | undefined;
  onError: (error: unknown, source?: string) => void;
}

export interface MountedView {
  component: Component;
  props: ComputedRef<Record<string, unknown>>;
  release: () => void;
}
