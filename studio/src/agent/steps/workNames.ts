import { readExits } from '#core';
import type { PloqSnapshot } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { chapterHeading } from '#studio/layout/chapters/chapterTexts.ts';
import { isScene } from '#studio/state/edits/connections.ts';

/** Gives the name of a thing by its id, or of a chapter by its index; undefined when it has none. */
export type NameOf = (id: string | number) => string | undefined;

/** Collects the names of things in the work by id. Exits and stickers are taken from the call's node. */
export function namesOfWork({ chapters, variables, main }: PloqSnapshot, about: Record<string, unknown>): NameOf {
  const nodes = chapters.flatMap(({ scenes, interactions }) => [...scenes, ...interactions]);
  const node = nodes.find(({ id }) => id === (about.nodeId ?? about.interactionId));
  const parts = node && !isScene(node) ? [...readExits(node), ...(node.stage?.entities ?? [])] : [];
  const names = new Map<string | number, string | undefined>([
    ...chapters.map((chapter, index) => [index, chapterHeading(chapter, index, translate)] as const),
    ...variables.importantInfo.map(({ name, displayName }) => [name, displayName] as const),
    ...[...variables.props, ...main.themes, ...parts].map(({ id, name }) => [id, name] as const),
    ...nodes.map(({ id, label }) => [id, label] as const),
  ]);
  return (id) => names.get(id) || undefined;
}
