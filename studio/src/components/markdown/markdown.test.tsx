/*
 * Puts the HTML from both markdown renderers, and from the viewer, through a real browser DOM or a
 * string comparison, to pin down sanitizing, bold text, the plain-text fallback and heading ids.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { renderChatMarkdown, renderMarkdownInnerHtml } from './markdown.ts';
import { MarkdownViewer } from './MarkdownViewer.tsx';

test('nothing in a text can run, restyle the page or close its code block', () => {
  const run = vi.fn<() => void>();
  vi.stubGlobal('run', run);
  const host = document.createElement('div');
  host.innerHTML = renderMarkdownInnerHtml(`
<img src="x:" onerror="run()"><style>* { display: none }</style><script>run()</script>
[link](javascript:run())
[draft]() [page](?a=1) <a href="/index.html">start</a>
<div class="fixed inset-0" popover>cover</div><button command="show-modal" commandfor="d">open</button><dialog id="d">cover</dialog>

\`\`\`ts
const a = "</code><b>"; // if
\`\`\`
`);
  // The only `<b>` stands inside the code block, so finding one would mean that the string had
  // closed it. `[href]` covers the relative links too, which are stripped after sanitizing.
  expect(host.querySelector('script, style, b, button, dialog, .fixed, [popover], [onerror], [href]')).toBeNull();
  expect([...host.querySelectorAll('pre span')].map(({ className, textContent }) => [className, textContent])).toEqual([
    ['code-keyword', 'const'],
    ['code-text', '"</code><b>"'],
    ['code-comment', '// if'],
  ]);
});

test('bold words need no blank behind them', () => {
  // Only the first line needs `BOLD`. In the others a single star before `c`, or a blank after the
  // stars, keeps it from matching, and marked's own rule decides.
  for (const [text, html] of [
    ['**船长：**走吧，**“快”**些', '<strong>船长：</strong>走吧，<strong>“快”</strong>些'],
    ['**a `b**` *c***', '<strong>a <code>b**</code> <em>c</em></strong>'],
    ['2 ** 3 ** 4', '2 ** 3 ** 4'],
  ])
    expect(renderChatMarkdown(text!).trim()).toBe(`<p>${html}</p>`);
});

test('a text nested too deeply to be read is shown as it stands', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Nesting this deep makes the parser throw, which `toHtml` catches; `<b>` shows that the
  // fallback escapes.
  const text = `${'>'.repeat(20_000)}<b>`;
  for (const render of [renderChatMarkdown, renderMarkdownInnerHtml]) {
    const host = document.createElement('div');
    host.innerHTML = render(text);
    expect(host.textContent).toBe(text);
  }
});

test('headings can be jumped to', async () => {
  const { container } = await render(<MarkdownViewer isDocument content={'# 快速 Start!\n## Same\n## Same'} />);
  expect([...container.querySelectorAll('[id]')].map(({ id }) => id)).toEqual(['快速-start', 'same', 'same-1']);
});
