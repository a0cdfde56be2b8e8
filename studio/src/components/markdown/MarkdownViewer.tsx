import clsx from 'clsx';
import { memo, type MouseEvent, type Ref, useMemo } from 'react';
import { renderDocument, renderMarkdownInnerHtml } from './markdown.ts';

export interface MarkdownViewerProps {
  content: string;
  /** For texts that link to each other: the caller follows the links between them. */
  isDocument?: boolean;
  /** Where a document's pictures and films are loaded from. */
  mediaUrl?: (address: string) => string;
  className?: string;
  /** The container. */
  ref?: Ref<HTMLDivElement>;
}

export const MarkdownViewer = memo(function MarkdownViewer({
  content,
  isDocument = false,
  mediaUrl,
  className,
  ref,
}: MarkdownViewerProps) {
  const html = useMemo(
    () => ({ __html: isDocument ? renderDocument(content, mediaUrl) : renderMarkdownInnerHtml(content) }),
    [content, isDocument, mediaUrl],
  );
  return (
    <div
      ref={ref}
      className={clsx('md-viewer', className)}
      role="presentation"
      onClick={followInnerLink}
      dangerouslySetInnerHTML={html}
    />
  );
});

/** The browser would look for the place in the whole page, and note it in the page's own address. */
function followInnerLink(event: MouseEvent<HTMLElement>): void {
  const link = (event.target as Element).closest('a');
  if (!link?.getAttribute('href')?.startsWith('#')) return;
  event.preventDefault();
  const places = [...event.currentTarget.querySelectorAll('[id]')];
  places.find(({ id }) => `#${encodeURI(id)}` === link.hash)?.scrollIntoView();
}
