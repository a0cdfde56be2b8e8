/*
 * Checks that healVoiceLayerSnapshot moves voice settings from nodes into bindings and leaves
 * everything else alone. The helpers build a work with two chapters, of which the first holds the
 * given interactions. Several expectations use toBe, because unchanged parts must remain the same
 * objects and not just equal ones.
 */
import { expect, test } from 'vitest';
import {
  createMinimalPloqSnapshot,
  PloqInteractionSchema,
  type PloqOfficialExtension,
  type PloqSnapshot,
} from '#schema';
import { OFFICIAL_VOICE_ID } from './catalog.ts';
import { healVoiceLayerSnapshot } from './voiceHealing.ts';

const interaction = (id: string, ext: Record<string, unknown>) =>
  PloqInteractionSchema.parse({
    id,
    unitId: '1',
    number: '1',
    label: id,
    slugline: '',
    choicePrompt: '',
    options: [],
    ext,
  });

function workWith(
  interactions: ReturnType<typeof interaction>[],
  officialExtensions?: PloqOfficialExtension[],
): PloqSnapshot {
  const snapshot = createMinimalPloqSnapshot();
  const [chapter] = snapshot.chapters;
  // The extension list is left out entirely unless given, which stands for a work that relies on
  // the catalog defaults.
  return {
    ...snapshot,
    chapters: [
      { ...chapter!, interactions },
      { ...chapter!, unitId: '2' },
    ],
    ...(officialExtensions && { officialExtensions }),
  };
}

test('voice settings move from the nodes into bindings, beside the defaults that the work had', () => {
  const silent = interaction('quiet', { other: { a: 1 } });
  const work = workWith([
    silent,
    interaction('ask', { [OFFICIAL_VOICE_ID]: { mode: 'voice', leadMargin: 40, enabled: false }, other: 1 }),
  ]);
  const healed = healVoiceLayerSnapshot(work);
  // The voice record was added to an empty list, so it comes first and the materialized defaults
  // follow.
  expect(healed.officialExtensions?.map(({ id }) => id)).toEqual([
    OFFICIAL_VOICE_ID,
    'ext.vantoro.starchart',
    'ext.vantoro.chapters',
  ]);
  // The enabled flag moves out of the settings onto the binding, and the rest becomes its config.
  expect(healed.officialExtensions?.[0]?.bindings).toEqual([
    {
      id: `official:${OFFICIAL_VOICE_ID}:input:ask`,
      viewId: 'input',
      nodeId: 'ask',
      enabled: false,
      config: { mode: 'voice', leadMargin: 40 },
    },
  ]);
  expect(healed.chapters[0]?.interactions[1]?.ext).toEqual({ other: 1 });
  expect(healed.chapters[0]?.interactions[0]).toBe(silent);
  expect(healed.chapters[1]).toBe(work.chapters[1]);
  // A second run finds no settings and must return the very same snapshot.
  expect(healVoiceLayerSnapshot(healed)).toBe(healed);
});

test('a binding that the node has already stays as the author left it', () => {
  // It names no view, which counts as the voice view, so the node is already bound. Its old
  // settings are discarded and the record stays disabled.
  const binding = { id: 'mine', nodeId: 'ask', config: { mode: 'text' }, enabled: false };
  const record = { id: OFFICIAL_VOICE_ID, version: '1.0.0', enabled: false, bindings: [binding] };
  const work = workWith([interaction('ask', { [OFFICIAL_VOICE_ID]: { mode: 'voice' } })], [record]);
  const healed = healVoiceLayerSnapshot(work);
  expect(healed.officialExtensions?.[0]).toEqual(record);
  expect(healed.chapters[0]?.interactions[0]?.ext).toEqual({});
});
