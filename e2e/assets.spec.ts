// An author sorts the files of a work, and looks at them without leaving the studio.
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { centreOf, drag, dropFiles, makeClips } from './hand.ts';
import { test as base, expect, StudioApp } from './studio-app.ts';

/**
 * Serves as the prefix of the relationship types and as the namespace behind "r:" in the document
 * body.
 */
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
/**
 * Makes the part of a Word package that ties ids to targets. The zip function wants bytes, hence
 * the conversion.
 */
const relations = (...list: string[]) =>
  strToU8(
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${list.join('')}</Relationships>`,
  );

/**
 * Used inside a colour value of the theme. Pasted unchanged into a style sheet, the value would
 * close the rule around it and open one for the host element, which would then cover the window.
 */
const COVER =
  ':host { position: fixed !important; inset: 0 !important; z-index: 999 !important; contain: none !important }';

/** It embeds a page with a script, a link that is one, and a colour that would spread it over the whole studio. */
const HOSTILE_WORD_FILE = zipSync({
  '_rels/.rels': relations(`<Relationship Id="r" Type="${OFFICE}/officeDocument" Target="word/document.xml"/>`),
  'word/_rels/document.xml.rels': relations(
    `<Relationship Id="theme" Type="${OFFICE}/theme" Target="theme.xml"/>`,
    `<Relationship Id="page" Type="${OFFICE}/aFChunk" Target="page.html"/>`,
    `<Relationship Id="link" Type="${OFFICE}/hyperlink" Target="javascript:document.title='taken'" TargetMode="External"/>`,
  ),
  'word/theme.xml': strToU8(
    `<a:theme xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><a:themeElements><a:clrScheme><a:dk1>` +
      `<a:srgbClr val="000} ${COVER} p {"/></a:dk1></a:clrScheme></a:themeElements></a:theme>`,
  ),
  'word/page.html': strToU8("<script>top.document.title = 'taken'</script>"),
  'word/document.xml': strToU8(
    `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${OFFICE}"><w:body>` +
      '<w:p><w:hyperlink r:id="link"><w:r><w:t>第一幕</w:t></w:r></w:hyperlink></w:p><w:altChunk r:id="page"/>' +
      '<w:p><w:hyperlink w:anchor="尾声"><w:r><w:t>到尾声</w:t></w:r></w:hyperlink></w:p>' +
      `${'<w:p/>'.repeat(99)}<w:p><w:bookmarkStart w:id="1" w:name="尾声"/><w:r><w:t>灯灭了</w:t></w:r></w:p></w:body></w:document>`,
  ),
});

/** The display mends the rest. */
const pdfOfPages = (count: number) =>
  `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Count ${count}/Kids[${'3 0 R '.repeat(count)}]>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]>>endobj
trailer<</Root 1 0 R>>`;

const test = base.extend({
  // The files are in place before the start, so the studio meets them when it opens the work.
  studio: async ({}, provide) => {
    const studio = new StudioApp();
    const work = studio.copySample();
    // The story names them in small letters.
    renameSync(join(work, 'assets/films'), join(work, 'assets/Films'));
    // A byte order mark, a CRLF and a bare LF stand together, so a save that drops the mark or
    // evens out the line ends shows in the last step.
    writeFileSync(join(work, 'cast.csv'), '\uFEFFname\r\nkeeper\n');
    // The undeclared name gives a type checker something to complain about, and the last line is
    // where completion is asked for.
    writeFileSync(join(work, 'lamp.tsx'), 'const lamp = { wick: <b>{ unknown }</b> };\nlamp');
    // The picture and the link are relative to the script, and a later step follows both.
    writeFileSync(join(work, 'night.md'), 'Rain\n\n![塔](assets/images/scenes/storm.jpg)\n\n[灯](./lamp.tsx)');
    writeFileSync(join(work, 'script.docx'), HOSTILE_WORD_FILE);
    writeFileSync(join(work, 'brief.pdf'), pdfOfPages(1));
    await studio.start({ args: ['--project', 'work'] });
    await provide(studio);
    await studio.end();
  },
});

// The steps share one studio and build on each other. The second finds the search text of the
// first still in its field, and moves a film into the folder that the first has dropped.
test('files are imported, sorted, looked at and edited, and the story keeps finding them', async ({ page, studio }) => {
  const read = (path: string) => readFileSync(join(studio.folder, 'work', path), 'utf8');
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
  const search = page.getByPlaceholder('搜索素材文件名...');

  await test.step('a dropped folder is searched, and its selected films become scenes', async () => {
    const shoot = join(studio.folder, 'shoot');
    mkdirSync(shoot);
    makeClips(shoot, ['harbour', 'storm']);
    await dropFiles(page, [shoot], ...(await centreOf(page.getByRole('option').first())));
    // Capitals find the folder shoot, so case does not count, and both of its films match through
    // their path.
    await search.fill('SHOOT');
    await expect(page.getByRole('option')).toHaveCount(2);
    // The click moves the focus from the search field to the list, so Control+a selects films and
    // not text.
    await page.getByRole('option').first().click();
    await page.keyboard.press('Control+a');
    const canvas = (await page.locator('.react-flow').boundingBox())!;
    // Half way across the canvas and 70 pixels below its upper edge.
    const emptyPlace: [number, number] = [canvas.x + canvas.width / 2, canvas.y + 70];
    await drag(page, await centreOf(page.getByRole('option', { name: 'harbour.mp4' })), emptyPlace);
    // The flag s lets the dot cross line ends, since the two paths stand on different lines if the
    // JSON is indented.
    await expect.poll(() => read('chapters/01-night.json')).toMatch(/shoot\/harbour\.mp4.*shoot\/storm\.mp4/s);
  });

  await test.step('references follow a rename, and a move onto a name that is taken', async () => {
    // The panel may be hidden after the drag, so its button is pressed just when the search field
    // is out of sight.
    if (!(await search.isVisible())) await page.getByRole('button', { name: '作品与资产' }).click();
    await expect(search).toHaveValue('SHOOT');
    await search.fill('harbour');
    await page.getByRole('button', { name: '目录树列表视图' }).click();
    await row('harbour.mp4').click({ modifiers: ['Control'] });
    await page.keyboard.press('Control+a');
    await expect(row('shoot')).toHaveAttribute('aria-selected', 'true');
    await search.fill('');
    await expect(row('harbour.mp4')).toHaveCount(0);
    // It holds more than was found.
    await expect(row('shoot')).toHaveAttribute('aria-selected', 'false');
    await row('assets').click();
    await row('Films').click({ button: 'right' });
    await page.getByRole('menuitem', { name: '重命名' }).click();
    await page.getByRole('textbox', { name: '新名称' }).fill('reels');
    await page.keyboard.press('Enter');
    await expect(row('reels')).toHaveAttribute('aria-selected', 'true');
    // The renamed row is still selected, so F2 works on it. A name that a neighbour has is refused
    // with a message, and the folder stays reels.
    await page.keyboard.press('F2');
    await page.getByRole('textbox', { name: '新名称' }).fill('sounds');
    await page.keyboard.press('Enter');
    await expect(page.getByText('重命名失败：「sounds」已存在')).toBeVisible();

    await row('reels').click();
    // The folder shoot has a storm.mp4 already, so the one that moves in becomes storm-2.mp4 and
    // the chapter must name it so.
    await drag(page, await centreOf(row('storm.mp4')), await centreOf(row('shoot')));
    await expect.poll(() => read('chapters/01-night.json')).toContain('shoot/storm-2.mp4');
    // Collects the quoted strings that end in .mp4, without the closing quote. Those with a slash
    // are taken as paths and must exist on the disk; the others are mere names.
    const films = read('chapters/01-night.json').match(/[^"]+\.mp4(?=")/g)!;
    expect(films.filter((film) => film.includes('/') && !existsSync(join(studio.folder, 'work', film)))).toEqual([]);
    await row('assets').click();
  });

  await test.step('a Word file is shown, stays in its place and runs nothing', async () => {
    await row('script.docx').click();
    // This text carries the link with a script for its address. The click comes before the title
    // is checked, so that the script would have had its chance.
    await page.getByText('第一幕').click();
    await expect(page.locator('.viewer iframe, .viewer a[href]:not([href^="#"])')).toHaveCount(0);
    expect(await page.title()).not.toBe('taken');
    // 99 empty paragraphs stand before the target, so it comes into view only if the link scrolls
    // there.
    await page.getByRole('link', { name: '到尾声' }).click();
    await expect(page.getByRole('article').getByText('灯灭了')).toBeInViewport();
  });

  await test.step('beside a script stands the page that it makes, and undo means the script there too', async () => {
    await row('night.md').click();
    // The click lands to the right of the short word and puts the caret at its end, so the typed
    // letter makes Rainy.
    await page.locator('.viewer .view-line').first().click();
    await page.keyboard.type('y');
    await page.getByRole('button', { name: '分栏' }).click();
    const text = page.locator('.viewer .md-viewer');
    await expect(text).toContainText('Rainy');
    // Pressed right after the click on the split button, without going back into the editor.
    await page.keyboard.press('Control+z');
    await expect(text).not.toContainText('Rainy');
    // The natural width stays 0 until a picture has loaded, so a greater one proves that the
    // relative path was found.
    const width = () => text.getByRole('img').evaluate((picture: HTMLImageElement) => picture.naturalWidth);
    await expect.poll(width).toBeGreaterThan(0);
    await text.getByRole('link', { name: '灯' }).click();
    await expect(page.locator('.viewer-bar strong')).toHaveText('lamp.tsx');
  });

  await test.step('a PDF file is shown, and its new pages after a refresh', async () => {
    // Chromium shows a PDF in a frame of an extension. The frame is looked up at each call, as a
    // refresh may replace it.
    const display = () => page.frames().find((frame) => frame.url().startsWith('chrome-extension:'));
    // Gives undefined while there is no frame. The short timeout lets the surrounding retry look
    // for a new frame instead of hanging on an old one.
    const pageCount = () => display()?.locator('#pagelength').textContent({ timeout: 1000 });
    await row('brief.pdf').click();
    await expect(async () => expect(await pageCount()).toBe('1')).toPass();
    writeFileSync(join(studio.folder, 'work/brief.pdf'), pdfOfPages(2));
    await page.locator('.viewer').getByRole('button', { name: '刷新' }).click();
    await expect(async () => expect(await pageCount()).toBe('2')).toPass();
  });

  await test.step('code is completed when the author asks, and shows no error marks', async () => {
    await row('lamp.tsx').click();
    await page.locator('.viewer .view-line').last().click();
    await page.keyboard.type('.');
    // The language service loads after the editor.
    await expect(async () => {
      // Closes a list that came up too early, before completion is asked for again.
      await page.keyboard.press('Escape');
      await page.keyboard.press('Control+Space');
      await expect(page.getByLabel(/^wick，字段/)).toBeVisible({ timeout: 5000 });
    }).toPass();
    await page.keyboard.press('Enter');
    // No save key is pressed here: the completed text has to reach the disk by itself.
    await expect.poll(() => read('lamp.tsx')).toMatch(/lamp\.wick$/);
    await expect(page.locator('.viewer .squiggly-error')).toHaveCount(0);
  });

  await test.step('typed text reaches the disk with its marks and line ends, however soon the studio closes', async () => {
    await row('cast.csv').click();
    // Waits until the table is shown, or the typing could go into the file opened before.
    await expect(page.locator('.viewer .view-line').first()).toHaveText('name');
    await page.locator('.viewer .view-line').last().click();
    // The file ends with a line end, so the last line is empty and the word starts right after it.
    await page.keyboard.type('moth');
    await page.keyboard.press('Control+s');
    await expect.poll(() => read('cast.csv')).toBe('\uFEFFname\r\nkeeper\nmoth');
    // Read again, the text keeps the author's place and the keys.
    await page.locator('.viewer').getByRole('button', { name: '刷新' }).click();
    await expect(page.locator('.viewer .monaco-editor')).toHaveClass(/focused/);
    await page.keyboard.type('s');
    // The signal follows the key at once, so the last letter has to be written while the studio
    // closes.
    studio.main.kill('SIGTERM');
    // Both codes are null as long as the process runs. Once it has ended nothing more is written,
    // and a single read is enough.
    await expect.poll(() => studio.main.exitCode ?? studio.main.signalCode).not.toBeNull();
    expect(read('cast.csv')).toBe('\uFEFFname\r\nkeeper\nmoths');
  });
});
