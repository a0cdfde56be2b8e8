import { mayLeave } from '../saving/lastWrites.ts';
import { getView, setView } from './viewState.ts';

/**
 * Opens a picture of the project in the image editor. The editor holds one picture at a time, so the author is asked
 * first if the open one has unsaved changes.
 */
export async function editImageAsset(relativePath: string): Promise<void> {
  if (getView().mediaEditAsset !== relativePath && !(await mayLeave())) return;
  setView({ mediaEditAsset: relativePath, forceViewportTab: 'media-edit' });
}
