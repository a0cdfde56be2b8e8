import { onTestFinished } from 'vitest';
import type { PloqSnapshot } from '#schema';
import { openDocument } from '../document/openWork.ts';
import { projectSaveController } from './saveController.ts';

/** Opens a work that is closed again when the test ends, and never saved: a save that waits would reach the tests after it. */
export function openTestWork(snapshot: PloqSnapshot, projectRoot = '/works/test'): void {
  openDocument.open(snapshot, projectRoot);
  onTestFinished(() => {
    openDocument.close();
    projectSaveController.giveUp(projectRoot);
  });
}
