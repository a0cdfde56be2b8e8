export * from './StoryChaptersSection.tsx';
export * from './StoryAssetsPanel.tsx';
