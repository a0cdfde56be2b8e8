/*
 * Checks what Markdown turns into, both as an HTML string and as rendered components. The first
 * test parses the string in a detached element and looks for what must be absent; the others
 * render the viewer, or the update dialog, and look for what a user gets.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { UpdateNoticeDialog } from '../UpdateNoticeDialog.tsx';
import { MarkdownViewer, renderMarkdownInnerHtml } from './index.ts';

test('nothing in a text can run, restyle the page or close its code block', () => {
  const run = vi.fn<() => void>();
  vi.stubGlobal('run', run);
  const host = document.createElement('div');
  // Covers raw tags, an event attribute, a script address in a link, and a code block whose string
  // contains a closing tag.
  host.innerHTML = renderMarkdownInnerHtml(`
<img src="x:" onerror="run()"><style>* { display: none }</style><script>run()</script>
[link](javascript:run())

\`\`\`ts
const a = "</code><b>"; // if
\`\`\`
`);
  expect(host.querySelector('script, style, b, [onerror], [href]')).toBeNull();
  // The string stays one token with its tags as plain text, and "if" inside the comment isn't
  // marked as a keyword. Code outside these three tokens gets no span.
  expect([...host.querySelectorAll('pre span')].map(({ className, textContent }) => [className, textContent])).toEqual([
    ['code-keyword', 'const'],
    ['code-text', '"</code><b>"'],
    ['code-comment', '// if'],
  ]);
});

test('headings can be jumped to', async () => {
  const { container } = await render(<MarkdownViewer withHeadingIds content={'# 快速 Start!\n## Same\n## Same'} />);
  // Ids are in lower case, keep Chinese characters, lose the "!" and have hyphens for spaces. A
  // repeated heading gets a number, as ids have to differ for jumps to work.
  expect([...container.querySelectorAll('[id]')].map(({ id }) => id)).toEqual(['快速-start', 'same', 'same-1']);
});

test('after an update its notes are shown, or that there are none', async () => {
  const notice = (notes: string) => (
    <UpdateNoticeDialog open version="1.5.0" releaseNotes={notes} onCancel={() => undefined} />
  );
  const screen = await render(notice('- **更快**'));
  await expect.element(page.getByRole('listitem')).toHaveTextContent('更快');
  // The same dialog gets new notes while it is open, so the earlier list must give way to the
  // fallback text.
  await screen.rerender(notice(''));
  await expect.element(page.getByText('本次更新暂无详细说明。')).toBeVisible();
});
