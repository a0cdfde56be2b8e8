import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from '@playwright/test';
import { ingestPloqEntries } from '#schema';
import { buildWork } from '#schema/testing/work-builder.ts';
import { packPloqEntries } from '#studio/state/bundle/pack.ts';
import { StudioApp } from '../e2e/studio-app.ts';
import { placedChapter } from './large-chapter.ts';

/** A work with about 1 MB for each chapter: the files of its folder by their paths, as the studio itself writes them. */
export function storyOf(chapterCount: number, title: string): Map<string, string> {
  const chapters = Array.from({ length: chapterCount }, (_, index) => placedChapter(115, 60, `chapter-${index}-`));
  return packPloqEntries(
    ingestPloqEntries(buildWork({ chapters, meta: { title, bundleId: `draft-${chapterCount}` } })),
  );
}

/** A studio whose start page lists the works, given as the files of each by title. `folderOf` tells where one lies. */
export async function withStoredWorks<T>(
  works: Record<string, ReadonlyMap<string, string>>,
  measure: (page: Page, folderOf: (title: string) => string) => Promise<T>,
): Promise<T> {
  const studio = new StudioApp();
  const folderOf = (title: string) => join(studio.folder, 'documents/Vantoro Projects', title);
  const write = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  };
  for (const [title, files] of Object.entries(works)) {
    for (const [path, text] of files) write(join(folderOf(title), path), text);
    const meta = { bundleId: `draft-${title}`, title, importedAt: 1 };
    write(join(folderOf(title), '.HV/project.json'), JSON.stringify(meta));
  }
  const projects = Object.keys(works).map((title) => ({ path: folderOf(title), title, lastOpenedAt: Date.now() }));
  write(join(studio.userData, 'recent-projects.json'), JSON.stringify({ projects }));
  try {
    const { page } = await studio.start();
    // A busy machine may take minutes to open a large work.
    page.setDefaultTimeout(600_000);
    return await measure(page, folderOf);
  } finally {
    await studio.end();
  }
}

/** Answers the way back to the start page. */
export async function openWork(page: Page, title: string): Promise<() => Promise<void>> {
  await page.getByRole('article').getByRole('button', { name: title }).first().click();
  const cards = page.locator('.react-flow:not(.canvas-viewport-initializing) .react-flow__node');
  await cards.first().waitFor();
  return async () => {
    await page.getByRole('button', { name: '首页' }).click();
    await page.getByRole('article').first().waitFor();
  };
}
