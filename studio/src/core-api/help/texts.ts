/** All markdown files of the two documentation folders, bundled at build time. Load this large module by `import()`. */

const sdkModules = import.meta.glob<string>('../../../docs/extension-sdk/*.md', {
  query: '?raw',
  import: 'default',
  eager: true,
});
const rootDocModules = import.meta.glob<string>('../../../../docs/*.md', {
  query: '?raw',
  import: 'default',
  eager: true,
});

const below = (folder: string, modules: Record<string, string>) =>
  Object.entries(modules).map(([key, text]) => [folder + key.slice(key.lastIndexOf('/')), text] as const);

/** The documents' texts by path from the root of the repository. */
export const DOC_CONTENT_MAP: ReadonlyMap<string, string> = new Map([
  ...below('studio/docs/extension-sdk', sdkModules),
  ...below('docs', rootDocModules),
]);
