// The compilers of extensions. They contain the bundler and Vue's compiler, which are large: import this on first use.
export * from './editorBundle.ts';
export * from './release.ts';
export * from './runtimeBundle.ts';
export { readRuntimeArtifactViews } from './viewDeclarations.ts';
export type { SourceReader } from './bundler.ts';
