import { type MouseEvent, useCallback, useEffect, useState } from 'react';
import { MarkdownViewer } from '#studio/components/markdown/MarkdownViewer.tsx';
import { notify } from '#studio/components/notice.tsx';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import { missingFileText, previewFile } from '#studio/state/view/preview.ts';
import type { ProjectFileProps } from '../viewerParts.tsx';
import { linkedFile } from './linkedFile.ts';

/** The text is drawn after this pause in typing. A long text can take a second, during which no key is handled. */
const PAUSE_MS = 300;

/** Shows a Markdown file as its readers see it. Links and pictures are resolved from the file's own folder. */
export function RenderedMarkdown({ content, projectRoot, relativePath }: ProjectFileProps & { content: string }) {
  const [shown, setShown] = useState(content);
  useEffect(() => {
    const timer = setTimeout(() => setShown(content), PAUSE_MS);
    return () => clearTimeout(timer);
  }, [content]);

  const mediaUrl = useCallback(
    (address: string) => {
      const path = linkedFile(relativePath, address);
      return path === null ? address : projectAssetUrl(projectRoot, path);
    },
    [projectRoot, relativePath],
  );
  const followLink = (event: MouseEvent) => {
    const address = (event.target as Element).closest('a, area')?.getAttribute('href');
    const path = address && !address.startsWith('#') ? linkedFile(relativePath, address) : null;
    if (path === null) return;
    event.preventDefault();
    void openLinkedFile(projectRoot, path);
  };
  return (
    <div className="viewer-markdown" role="presentation" onClick={followLink}>
      <MarkdownViewer content={shown} isDocument mediaUrl={mediaUrl} />
    </div>
  );
}

/** Previews a linked file. If the file is missing, the Markdown stays open and a notice says so. */
async function openLinkedFile(projectRoot: string, path: string): Promise<void> {
  const exists = await globalThis.vantoroDesktop?.project.pathExists(`${projectRoot}/${path}`).catch(() => true);
  if (exists === false) notify('error', `${missingFileText()}: ${path}`, { id: 'preview-failed' });
  else previewFile(path);
}
