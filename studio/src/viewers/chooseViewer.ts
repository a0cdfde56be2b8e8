/*
 * Maps a file to the kind of viewer that shows it, by a chain of tests in which the first match
 * wins. Voice records are therefore tested before the general kinds, and webm before the other
 * videos. What matches nothing is 'unsupported'.
 */
import { isVoiceDebugAsset } from '#studio/player-extensibility/voice/debugRecords.ts';
import {
  fileNameOf,
  getFileExtension,
  isAnimationAsset,
  isDocxFile,
  isEditableCodeOrTextFile,
  isPdfFile,
  isStaticImageFile,
  matchesKindExtension,
} from '#studio/state/files/assetKinds.ts';

export type MediaKind = 'image' | 'webm' | 'video' | 'audio';
export type ViewerKind = MediaKind | 'voice' | 'animation' | 'docx' | 'pdf' | 'code' | 'unsupported';

/** Chooses the viewer for a file. A remote file never gets a viewer that reads files of the project. */
export function chooseViewer(path: string, isRemote: boolean): ViewerKind {
  const name = fileNameOf(path);
  if (!isRemote && isVoiceDebugAsset(path)) return 'voice';
  if (isAnimationAsset(name, path)) return 'animation';
  if (isStaticImageFile(name)) return 'image';
  if (getFileExtension(name) === 'webm') return 'webm';
  if (matchesKindExtension(name, 'videos')) return 'video';
  if (matchesKindExtension(name, 'audios')) return 'audio';
  // Must stay below the media tests, since those kinds may be remote, and above the kinds whose
  // viewers get no address.
  if (isRemote) return 'unsupported';
  if (isDocxFile(name)) return 'docx';
  if (isPdfFile(name)) return 'pdf';
  return isEditableCodeOrTextFile(name) ? 'code' : 'unsupported';
}
