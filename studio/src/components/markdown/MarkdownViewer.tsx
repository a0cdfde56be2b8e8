import clsx from 'clsx';
import { memo, type MouseEvent, type Ref, useMemo } from 'react';
import { renderDocument, renderMarkdownInnerHtml } from './markdown.ts';

export interface MarkdownViewerProps {
  content: string;
  /** Set for documents that link to each other. The caller then handles clicks on these links. */
  isDocument?: boolean;
  /** Where a document's pictures and films are loaded from. */
  mediaUrl?: (address: string) => string;
  className?: string;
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

/** Scrolls to the heading that a link names. The browser would search the whole page, and change the page's address. */
function followInnerLink(event: MouseEvent<HTMLElement>): void {
  const link = (event.target as Element).closest('a');
  if (!link?.getAttribute('href')?.startsWith('#')) return;
  event.preventDefault();
  const places = [...event.currentTarget.querySelectorAll('[id]')];
  places.find(({ id }) => `#${encodeURI(id)}` === link.hash)?.scrollIntoView();
}
