export * from './StoryChaptersSection.tsx';
