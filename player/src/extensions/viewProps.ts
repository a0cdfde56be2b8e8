import type { Component } from 'vue';
import type { PloqSnapshot } from '#schema';
import type { Work } from '../host/work.ts';
import type { StoryDataSource } from '../story/dataSource.ts';

/** What the player hands to a view that stands over the story. */
export interface SurfaceViewProps {
  work: PloqSnapshot;
  dataSource: StoryDataSource;
  resolveAsset: (reference: string) => string;
  navigation: {
    openSurface: (surfaceId: string) => void;
    closeSurface: () => void;
  };
  story: {
    /** Back to a node, with the variables it was entered with. */
    rewind: (nodeId: string) => void;
    restartChapter: (chapterIndex: number) => void;
  };
}

/** What stands behind the pages over the story: a playing work, or the studio's preview of one page. */
export interface SurfaceHost {
  readonly work: Work;
  describeStory(): StoryDataSource;
  openSurface(surfaceId: string): void;
  closeSurface(): void;
  rewind(nodeId: string): void;
  restartChapter(chapterIndex: number): void;
}

/** An extension that comes with the player, its views by their ids in the catalogue. */
export interface OfficialExtension {
  views: Record<string, Component>;
}
