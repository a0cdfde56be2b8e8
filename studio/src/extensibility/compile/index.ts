// The compilers of extensions. They bring the bundler and the component compiler with them: load this on first use.
export * from './editorBundle.ts';
export * from './release.ts';
export * from './runtimeBundle.ts';
export { readRuntimeArtifactViews } from './viewDeclarations.ts';
export type { SourceReader } from './bundler.ts';
