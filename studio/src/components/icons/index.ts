export * from './IconFont.tsx';
