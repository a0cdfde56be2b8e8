import { computed, inject } from 'vue';
import type { PloqProp, PloqSnapshot } from '#schema';
import { playSessionKey } from '../../play/sessionKey.ts';
import { say } from '../../shell/texts.ts';

export interface EvidenceProps {
  work: PloqSnapshot;
  snapshot: { variables: Readonly<Record<string, unknown>> };
  resolveAsset: (reference: string) => string;
}

export const CATEGORY_GLYPHS: Record<PloqProp['category'], string> = {
  item: 'sousuo',
  physical: 'lifangti',
  testimony: 'pinglun',
  timeline: 'mulu',
};

export const categoryOf = ({ category }: PloqProp): string => say(`evidence.${category}`);

/** The props that the viewer has found. In a preview nothing can be found, so all props are shown. */
export function useEvidence(view: EvidenceProps) {
  const isPreview = !inject(playSessionKey, undefined);
  return computed(() => view.work.variables.props.filter(({ id }) => isPreview || view.snapshot.variables[id]));
}
