import type { PloqResources, StageEntity } from '#schema';
import { resolveAssetUrl } from '#schema';

export type StageMediaKind = 'images' | 'videos';

/** A variable from which an entity takes its picture or clip. */
export interface StageMediaBinding {
  variableName: string;
  kind: StageMediaKind;
}

/** Lists an entity's media variables. Entities of a stored stage may lack members. */
export function stageMediaBindings({ video, visual }: Partial<StageEntity>): StageMediaBinding[] {
  const bindings: StageMediaBinding[] = [];
  if (video?.sourceType === 'variable') bindings.push({ variableName: video.variableName, kind: 'videos' });
  if (visual?.backgroundSourceType === 'variable') {
    bindings.push({ variableName: visual.backgroundVariableName ?? '', kind: 'images' });
  }
  return bindings.filter(({ variableName }) => variableName !== '');
}

/** Whether a value is a full address, and not the name of an asset of the work. */
export const isFullAddress = (value: string): boolean => /^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(value);

/** Returns the address at which the studio can load the value of a media variable. */
export function mediaUrl(resources: PloqResources | undefined, kind: StageMediaKind, value: string): string {
  return isFullAddress(value) ? value : resolveAssetUrl(resources, kind, value) || value;
}
