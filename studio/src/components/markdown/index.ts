export { renderChatMarkdown, renderMarkdownInnerHtml } from './markdown.ts';
export * from './MarkdownViewer.tsx';
