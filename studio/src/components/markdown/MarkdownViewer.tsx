import clsx from 'clsx';
import { memo, type Ref, useMemo } from 'react';
import { renderDocument, renderMarkdownInnerHtml } from './markdown.ts';

export interface MarkdownViewerProps {
  content: string;
  /** For the studio's own documents: their headings can be jumped to, and the caller follows the links between them. */
  isDocument?: boolean;
  className?: string;
  /** The container. */
  ref?: Ref<HTMLDivElement>;
}

export const MarkdownViewer = memo(function MarkdownViewer({
  content,
  isDocument = false,
  className,
  ref,
}: MarkdownViewerProps) {
  const html = useMemo(
    () => ({ __html: isDocument ? renderDocument(content) : renderMarkdownInnerHtml(content) }),
    [content, isDocument],
  );
  return <div ref={ref} className={clsx('md-viewer', className)} dangerouslySetInnerHTML={html} />;
});
