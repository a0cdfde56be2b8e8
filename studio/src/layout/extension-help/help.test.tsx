/*
 * Tests the help documents and the three dialogs that show them. The first two tests treat the
 * documents as data: they parse rendered Markdown and compare paths, titles and link targets
 * without mounting a dialog. The others mount a dialog in the browser and act as a reader would,
 * by clicking, scrolling and typing.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { renderDocument } from '#studio/components/markdown/markdown.ts';
import { OFFICIAL_DOCS_CATALOG } from '#studio/core-api/help/catalog.ts';
import { documentPath, extensionSdkDocs, readDocument, resolveDocumentLink } from './documents.ts';
import { ExtensionApiReferenceDialog } from './ExtensionApiReferenceDialog.tsx';
import { HelpUiComponentsDialog } from './gallery/HelpUiComponentsDialog.tsx';
import { HelpExtensionDocsDialog } from './HelpExtensionDocsDialog.tsx';

/**
 * The parsed document is separate from the page, so ids can be looked up in it without meeting
 * those of a mounted dialog.
 */
const draw = (markdown: string) => new DOMParser().parseFromString(renderDocument(markdown), 'text/html');

test('the help catalog names these documents, and every link between them arrives', () => {
  const catalogued = OFFICIAL_DOCS_CATALOG.map(({ repoPath }) => repoPath).filter((path) =>
    path.startsWith('studio/docs/'),
  );
  // `toEqual` compares the order too, so the catalog must list README first and the rest sorted by
  // id.
  expect(extensionSdkDocs.map(({ repoPath }) => repoPath)).toEqual(catalogued);
  for (const doc of extensionSdkDocs) {
    for (const link of draw(doc.content).querySelectorAll('a')) {
      const href = link.getAttribute('href')!;
      const place = resolveDocumentLink(href, doc);
      // A link outside the documents gives undefined and fails below. A link without an anchor
      // passes on its place alone. With an anchor, the target document must contain an element of
      // that id, or the result is null.
      const target = place?.anchor ? draw(place.doc.content).getElementById(place.anchor) : place;
      expect(target, `${doc.id}: ${decodeURI(href)}`).toBeTruthy();
    }
  }
});

test('a document is named by its first title, and lies where the system says', () => {
  const path = 'studio/docs/extension-sdk/a.md';
  // The byte order mark and the trailing space are both dropped, and the first of the two titles
  // wins.
  expect(readDocument(path, '\uFEFF# 甲 \n# 乙').title).toBe('甲');
  // A second-level heading is no title, because the pattern wants a space or tab right after the
  // first `#`. The id `a` takes its place.
  const untitled = readDocument(path, '## 乙');
  expect(untitled.title).toBe('a');
  expect([undefined, '/sdk', 'C:\\sdk'].map((folder) => documentPath(untitled, folder))).toEqual([
    path,
    '/sdk/a.md',
    'C:\\sdk\\a.md',
  ]);
});

test('a link opens its document at its heading, and leaves the window where it is', async () => {
  // Compared again at the end: following a link must neither navigate nor change the hash.
  const address = location.href;
  await render(<HelpExtensionDocsDialog open onCancel={vi.fn()} />);
  await page.getByRole('link', { name: '05 已移除的接口' }).click();
  await expect.element(page.getByRole('heading', { name: '已移除的接口' })).toBeInViewport();
  await page.getByRole('button', { name: /^08\./ }).click();
  await expect.element(page.getByRole('heading', { name: /^08\./ })).toBeInViewport();
  expect(location.href).toBe(address);
});

test('the outline of the reference leads to a type and follows the reader', async () => {
  await render(<ExtensionApiReferenceDialog open onCancel={vi.fn()} />);
  // Scrolls the heading itself and leaves the outline alone, so the mark expected next has to come
  // from the intersection observer.
  page.getByRole('heading', { name: 'PropertyControlSchema' }).element().scrollIntoView();
  // `expect.element` retries until the condition holds. That is needed here, as the observer
  // reports later than the scroll, and also below, where the click scrolls smoothly.
  await expect.element(page.getByRole('button', { name: 'PropertyControlSchema' })).toHaveAttribute('aria-current');
  await page.getByRole('button', { name: 'WhenClause' }).click();
  await expect.element(page.getByRole('heading', { name: 'WhenClause' })).toBeInViewport();
});

test('the gallery keeps card, state and sample in step', async () => {
  await render(<HelpUiComponentsDialog open onCancel={vi.fn()} />);
  const state = page.getByRole('figure');
  await page.getByRole('button', { name: 'InheritableSection 继承卡片' }).click();
  await page.getByRole('button', { name: '改为独享' }).click();
  // A width of 60 proves that the override's patch reached the state, which began with 80.
  // Whitespace is collapsed before the comparison, so the line breaks of the JSON count as single
  // spaces.
  await expect.element(state).toHaveTextContent('"inheritTheme": false, "ownWidth": 60');

  await page.getByRole('button', { name: 'Slider 滑块输入' }).click();
  await page.getByLabelText('Max:').fill('80');
  // Changes a second parameter after the first. The checks below want both, so they fail if one
  // change discards the other.
  await page.getByLabelText('全局禁用 (Disabled)').click();
  await expect.element(page.getByRole('slider')).toHaveAttribute('max', '80');
  await expect.element(page.getByRole('slider')).toBeDisabled();
  // `.` does not match a line break, so this pattern relies on the collapsed whitespace to span
  // the lines between the two members.
  await expect.element(page.getByRole('code')).toHaveTextContent(/max: 80,.*disabled: true/);
});
