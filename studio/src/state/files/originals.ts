/** A new folder in the project, for texts as they were before something else took their place. */
export const newOriginalsFolder = (): string => `.HV/originals/${new Date().toISOString().replaceAll(':', '-')}`;

/**
 * Keeps a text that another is about to replace, where nothing else can bring it back. Gives its path in the project; none in
 * a page without project files.
 */
export async function keepOriginal(projectRoot: string, path: string, text: string): Promise<string | undefined> {
  const files = globalThis.vantoroDesktop?.project;
  const kept = `${newOriginalsFolder()}/${path}`;
  await files?.writeTextFile(`${projectRoot}/${kept}`, text);
  return files && kept;
}
