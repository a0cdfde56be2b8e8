/** Makes the names by which mentions refer to things of a work, and by which a search finds the same things again. */
import { groupBy } from '#core';
import type { PloqSnapshot } from '#schema';
import { normalizeStickerMentionToken } from './stickers.ts';

type Words = string | readonly string[];

const toKey = (words: Words): string => [words].flat().map(normalizeStickerMentionToken).join('/');

/** Gives each thing a key for its mention: its name, or its id if the name is empty or not unique. */
export function withMentionKeys<Thing extends { id: Words; name: Words }>(
  things: readonly Thing[],
): (Thing & { key: string })[] {
  const nameless = normalizeStickerMentionToken('');
  const named = things.map((thing) => ({ ...thing, key: toKey(thing.name) }));
  const namesakes = groupBy(named, ({ key }) => key.toLowerCase());
  const isTelling = (key: string) => key !== nameless && namesakes.get(key.toLowerCase())?.length === 1;
  return named.map((thing) => (isTelling(thing.key) ? thing : { ...thing, key: toKey(thing.id) }));
}

/** Gives the mention of a scene or an interaction. A deleted one is named by its id. */
export function nodeMention({ chapters }: PloqSnapshot, nodeId: string): string {
  const nodes = chapters.flatMap(({ scenes, interactions }) => [...scenes, ...interactions]);
  const named = withMentionKeys(nodes.map(({ id, label: name }) => ({ id, name })));
  return `@scene/${named.find(({ id }) => id === nodeId)?.key ?? nodeId}`;
}
