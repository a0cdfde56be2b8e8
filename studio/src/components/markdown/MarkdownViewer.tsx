import clsx from 'clsx';
import { memo, type Ref, useMemo } from 'react';
import { addHeadingIds, renderMarkdownInnerHtml } from './markdown.ts';

export interface MarkdownViewerProps {
  content: string;
  /** Lets links within the text jump to its headings. */
  withHeadingIds?: boolean;
  className?: string;
  /** The container. */
  ref?: Ref<HTMLDivElement>;
}

export const MarkdownViewer = memo(function MarkdownViewer({
  content,
  withHeadingIds = false,
  className,
  ref,
}: MarkdownViewerProps) {
  const html = useMemo(() => {
    const rendered = renderMarkdownInnerHtml(content);
    return { __html: withHeadingIds ? addHeadingIds(rendered) : rendered };
  }, [content, withHeadingIds]);
  return <div ref={ref} className={clsx('md-viewer', className)} dangerouslySetInnerHTML={html} />;
});
