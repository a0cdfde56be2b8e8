import { onTestFinished } from 'vitest';
import type { PloqSnapshot } from '#schema';
import { openDocument } from '../document/openWork.ts';
import { projectSaveController } from './saveController.ts';

/** Opens a work for one test. It is closed unsaved at the end, or its waiting save would reach later tests. */
export function openTestWork(snapshot: PloqSnapshot, projectRoot = '/works/test'): void {
  openDocument.open(snapshot, projectRoot);
  onTestFinished(() => {
    openDocument.close();
    projectSaveController.giveUp(projectRoot);
  });
}
