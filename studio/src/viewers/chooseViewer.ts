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

/** Chooses the viewer. A remote item's path is only a name, so viewers that read files of the project are not for it. */
export function chooseViewer(path: string, isRemote: boolean): ViewerKind {
  const name = fileNameOf(path);
  if (!isRemote && isVoiceDebugAsset(path)) return 'voice';
  if (isAnimationAsset(name, path)) return 'animation';
  if (isStaticImageFile(name)) return 'image';
  if (getFileExtension(name) === 'webm') return 'webm';
  if (matchesKindExtension(name, 'videos')) return 'video';
  if (matchesKindExtension(name, 'audios')) return 'audio';
  if (isRemote) return 'unsupported';
  if (isDocxFile(name)) return 'docx';
  if (isPdfFile(name)) return 'pdf';
  return isEditableCodeOrTextFile(name) ? 'code' : 'unsupported';
}
