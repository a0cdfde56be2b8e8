import { mkdir, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { TEMPLATE_DRAFT_DIR } from '../project/projectMeta.ts';
import { errorCode, renameWithRetries } from '../project/strictWrite.ts';
import { writeWhole } from '../project/wholeFiles.ts';
import { WINDOWS_DEVICE_NAME } from '../bridge/itemNames.ts';
import { realPath } from '../project/projectFs.ts';

const MAX_NAME_LENGTH = 80;

export interface DraftPlan {
  drafts: string;
  title: string;
  fill: (payload: string) => Promise<void>;
  /** Throws if the draft was cancelled or timed out, or its window is gone. */
  assertWanted: () => void;
}

/** Builds a draft under a temporary name, moves it into place when it is complete, and returns its path. */
export async function buildDraft({ drafts, title, fill, assertWanted }: DraftPlan): Promise<string> {
  await mkdir(drafts, { recursive: true });
  const parent = await realPath(drafts);
  return writeWhole(
    parent,
    async (payload) => {
      await mkdir(payload);
      await fill(payload);
    },
    async (payload) => {
      assertWanted();
      const folder = await reserve(parent, title);
      const projectRoot = join(folder, TEMPLATE_DRAFT_DIR);
      try {
        assertWanted();
        await renameWithRetries(payload, projectRoot);
      } catch (error) {
        await rmdir(folder);
        throw error;
      }
      return projectRoot;
    },
  );
}

/** Creates an empty folder named after the title, with a number if the name is taken. */
export async function reserve(parent: string, title: string): Promise<string> {
  const cleaned = title
    // oxlint-disable-next-line no-control-regex -- control characters are replaced here
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_')
    .slice(0, MAX_NAME_LENGTH)
    .replace(/[. \p{Surrogate}]+$/u, '');
  const name = !cleaned || cleaned.startsWith('.') || WINDOWS_DEVICE_NAME.test(cleaned) ? '模板草稿' : cleaned;
  for (let number = 1; ; number++) {
    const folder = join(parent, number === 1 ? name : `${name}-${number}`);
    try {
      await mkdir(folder);
      return folder;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}
