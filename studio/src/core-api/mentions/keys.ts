/** What a mention calls the things of a work. Whoever writes one takes its words from here, so that it leads back to its thing. */
import { groupBy } from '#core';
import type { PloqSnapshot } from '#schema';
import { normalizeStickerMentionToken } from './stickers.ts';

type Words = string | readonly string[];

const toKey = (words: Words): string => [words].flat().map(normalizeStickerMentionToken).join('/');

/** A name as a mention can hold it; where that is nothing, or the same as another's, the id. */
export function withMentionKeys<Thing extends { id: Words; name: Words }>(
  things: readonly Thing[],
): (Thing & { key: string })[] {
  const nameless = normalizeStickerMentionToken('');
  const named = things.map((thing) => ({ ...thing, key: toKey(thing.name) }));
  const namesakes = groupBy(named, ({ key }) => key.toLowerCase());
  const isTelling = (key: string) => key !== nameless && namesakes.get(key.toLowerCase())?.length === 1;
  return named.map((thing) => (isTelling(thing.key) ? thing : { ...thing, key: toKey(thing.id) }));
}

/** The mention of a scene or an interaction, also of one that is gone. */
export function nodeMention({ chapters }: PloqSnapshot, nodeId: string): string {
  const nodes = chapters.flatMap(({ scenes, interactions }) => [...scenes, ...interactions]);
  const named = withMentionKeys(nodes.map(({ id, label: name }) => ({ id, name })));
  return `@scene/${named.find(({ id }) => id === nodeId)?.key ?? nodeId}`;
}
