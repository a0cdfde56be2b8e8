import { isStageSystemMediaBindingAllowed, type PloqResources } from '#schema';
import type { VariableCandidate } from '../../card/variableCandidates.ts';

type MediaKind = 'image' | 'video';

const KINDS = [
  { kind: 'image', bucket: 'images', ending: /\.(png|jpe?g|gif|webp|avif|svg|bmp|ico)$/i },
  { kind: 'video', bucket: 'videos', ending: /\.(mp4|webm|mov|m4v|mkv|ogv|m3u8)$/i },
  { kind: 'audio', bucket: 'audios', ending: /\.(mp3|wav|ogg|aac|flac|m4a)$/i },
] as const;

const ADDRESS = /^(?:(?:https?|file|vantoro-asset|vantoro-local|game-asset):\/\/|blob:)/i;

/** Lists text variables that may hold a picture or video, judged by value, or by name if the player sets them. */
export function stageMediaVariableCandidates(
  candidates: readonly VariableCandidate[],
  resources: PloqResources | undefined,
  kind: MediaKind,
): VariableCandidate[] {
  return candidates.filter(({ type, readOnly, rawName, initialValue }) => {
    if (type !== 'string') return false;
    if (readOnly) return isStageSystemMediaBindingAllowed(rawName, kind);
    return typeof initialValue === 'string' && mayBe(kind, initialValue.trim(), resources);
  });
}

function mayBe(wanted: MediaKind, value: string, resources: PloqResources | undefined): boolean {
  // An empty variable may get an address while the story plays.
  if (value === '') return true;
  const [path = ''] = value.split(/[?#]/, 1);
  const known =
    KINDS.find(({ bucket }) => resources?.[bucket].assets.some(({ id, url }) => id === value || url === value)) ??
    KINDS.find(({ kind, ending }) => ending.test(path) || value.toLowerCase().startsWith(`data:${kind}/`));
  return known ? known.kind === wanted : ADDRESS.test(value);
}
