/** The help documents for authors of extensions. */
import { DOC_CONTENT_MAP } from '#studio/core-api/help/texts.ts';

export interface ExtensionSdkDoc {
  /** The file's name without ".md". */
  id: string;
  title: string;
  content: string;
  repoPath: string;
}

const FOLDER = 'studio/docs/extension-sdk/';

export function readDocument(repoPath: string, content: string): ExtensionSdkDoc {
  const id = repoPath.slice(FOLDER.length, -'.md'.length);
  const title = /^\uFEFF?#[ \t]+(\S.*)$/m.exec(content)?.[1]?.trim() ?? id;
  return { id, title, content, repoPath };
}

export const extensionSdkDocs: readonly ExtensionSdkDoc[] = [...DOC_CONTENT_MAP]
  .filter(([path]) => path.startsWith(FOLDER))
  .map(([path, content]) => readDocument(path, content))
  .toSorted((a, b) => Number(b.id === 'README') - Number(a.id === 'README') || a.id.localeCompare(b.id));

export const API_REFERENCE_DOC = extensionSdkDocs.find(({ id }) => id === '06-api-reference')!;
export const IN_APP_DOCS = extensionSdkDocs.filter((doc) => doc !== API_REFERENCE_DOC);

/** The document's file path, for use in other programs. Until the folder is known, it is the path in the repository. */
export function documentPath({ id, repoPath }: ExtensionSdkDoc, folder?: string): string {
  return folder ? `${folder}${folder.includes('\\') ? '\\' : '/'}${id}.md` : repoPath;
}

/** A document, or a heading in it. */
export interface DocumentPlace {
  doc: ExtensionSdkDoc;
  anchor?: string;
}

/** Finds the place that a link leads to. Undefined if it is outside of the help documents. */
export function resolveDocumentLink(href: string, from: ExtensionSdkDoc): DocumentPlace | undefined {
  const [file, anchor] = decodeURI(href).split('#');
  const doc = file ? extensionSdkDocs.find(({ id }) => file === `./${id}.md`) : from;
  return doc && { doc, anchor };
}
