/*
 * Checks two contracts of the preview: the revision string computed from a work, and the parsing
 * of events that arrive as unknown values. The first test derives variants of one minimal work and
 * compares their revisions with the original's. The second runs tables of messages through the
 * parser and expects either an event or undefined.
 */
import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import { parsePreviewEvent } from './previewEvents.ts';
import { computeStoryRevision } from './storyRevision.ts';

test('the story revision changes with what a preview plays, and with nothing else', () => {
  const work = createMinimalPloqSnapshot({ bundleId: 'w' });
  const revision = computeStoryRevision(work);
  expect(revision).toMatch(/^ploq-[0-9a-f]{16}$/);
  // Reverses the order of the top-level keys and takes out `runtimeExtensions`, so the equality
  // below fails if the revision depends on key order.
  const { runtimeExtensions: _, ...reordered } = Object.fromEntries(Object.entries(work).reverse()) as typeof work;
  expect(computeStoryRevision({ ...reordered, markdown: 'notes' })).toBe(revision);
  const officialExtensions = [{ id: 'ext.vantoro.chapters', version: '1.0.0', enabled: true, bindings: [] }];
  expect(computeStoryRevision({ ...work, officialExtensions })).not.toBe(revision);
});

test('a preview event holds what its type allows, or is rejected', () => {
  const sessionId = 's';
  // The -1 is allowed for a scene, though not for a chapter, and `progress` stands for the extra
  // members that an address may carry.
  const address = { module: 'stage', target: { kind: 'scene', nodeId: 'n', chapterIndex: -1 }, progress: 3 };
  const mounted = { type: 'VIEW_MOUNTED', sessionId, address, extensionId: 'e', viewId: 'v', slot: 'modal' };
  // A lone message must come back unchanged. A pair gives the message and what is left after
  // parsing, here without `extra` or a screenshot that is no string.
  const accepted: [message: object, event?: object][] = [
    [
      { type: 'PREVIEW_READY', sessionId, extra: 1 },
      { type: 'PREVIEW_READY', sessionId },
    ],
    [{ type: 'MODULE_EVENT', sessionId, address, phase: 'ready', diagnostics: [1] }],
    [mounted],
    [
      { type: 'CAPTURE_RESULT', sessionId, requestId: 'r', dto: {}, screenshotDataUrl: 5 },
      { type: 'CAPTURE_RESULT', sessionId, requestId: 'r', dto: {} },
    ],
    [{ type: 'STORY_EVENT', sessionId, event: { type: 'scene', id: 1 } }],
  ];
  for (const [message, event = message] of accepted) expect(parsePreviewEvent(message)).toEqual(event);

  // Replaces only the address of a valid event, so that a rejection is due to the target.
  const target = (value: object) => ({ ...mounted, address: { module: 'stage', target: value } });
  const rejected = [
    null,
    { type: 'PREVIEW_READY' },
    { type: 'OTHER', sessionId },
    { type: 'STORY_EVENT', sessionId, event: { type: 1 } },
    { ...mounted, slot: undefined },
    { ...mounted, address: { ...address, module: '' } },
    target({ kind: 'chapter', chapterIndex: -1 }),
    target({ kind: 'scene', nodeId: '' }),
    target({ kind: 'scene', nodeId: 'n', chapterIndex: 2.5 }),
    target({ kind: 'stage' }),
    target({ kind: 'world' }),
  ];
  // Comparing pairs makes a failure show which message got through.
  for (const message of rejected) expect([message, parsePreviewEvent(message)]).toEqual([message, undefined]);
});
