/**
 * Older works kept the voice input settings of an interaction node in the node's own extension data. They now live in a
 * binding of the official voice extension.
 */
import {
  isPlainObject,
  type PloqExtensionBinding,
  type PloqInteraction,
  type PloqOfficialExtension,
  type PloqSnapshot,
} from '#schema';
import { OFFICIAL_VOICE_ID, type OfficialExtensionCatalog, officialExtensionCatalog } from './catalog.ts';
import { defaultOfficialBindingsFor, materializeOfficialCatalogDefaults } from './officialRecords.ts';

interface VoiceHealing {
  officialExtensions: PloqOfficialExtension[];
  healedNodes: { chapterIndex: number; interactionId: string }[];
}

/**
 * Works out the new extension records without touching the snapshot. An empty healedNodes tells
 * the caller that nothing is to be changed.
 */
function healVoiceLayerBindings(
  snapshot: Pick<PloqSnapshot, 'chapters' | 'officialExtensions'>,
  catalog: OfficialExtensionCatalog = officialExtensionCatalog,
): VoiceHealing {
  // A copy, because the splice below would otherwise alter the list of the snapshot.
  const records = [...(snapshot.officialExtensions ?? [])];
  const definition = catalog.get(OFFICIAL_VOICE_ID);
  const view = definition?.views.find(({ slot }) => slot === 'interaction');
  const healedNodes = snapshot.chapters.flatMap((chapter, chapterIndex) =>
    chapter.interactions
      .filter((interaction) => voiceSettings(interaction))
      .map((interaction) => ({ chapterIndex, interactionId: interaction.id })),
  );
  // Without a voice definition or an interaction view in the catalog there is nowhere to put the
  // settings, so they stay on their nodes.
  if (!definition || !view || healedNodes.length === 0) return { officialExtensions: records, healedNodes: [] };

  // The last record is the one that counts in buildExtensionPlan too. If there is none, the index
  // is -1 and the record undefined.
  const index = records.findLastIndex(({ id }) => id === OFFICIAL_VOICE_ID);
  const record = records[index];
  const bindings = record ? [...record.bindings] : defaultOfficialBindingsFor(definition);
  for (const interaction of snapshot.chapters.flatMap((chapter) => chapter.interactions)) {
    const settings = voiceSettings(interaction);
    // A binding without a view id counts for this view, and a disabled one counts as well. New
    // bindings join the list during the loop, so an interaction id that occurs twice is bound
    // once.
    const isBound = bindings.some(({ nodeId, viewId = view.id }) => nodeId === interaction.id && viewId === view.id);
    if (settings && !isBound) bindings.push(bindingFor(interaction.id, view.id, settings));
  }
  // Replaces the record in place or appends a new one. A recorded version and a disabled state are
  // kept.
  records.splice(index < 0 ? records.length : index, 1, {
    id: OFFICIAL_VOICE_ID,
    version: record?.version ?? definition.version,
    enabled: record?.enabled ?? true,
    bindings,
  });
  // One record is enough to make the planner skip the catalog defaults. A work that had none would
  // lose them through the new voice record, so they are written out beside it.
  return { officialExtensions: materializeOfficialCatalogDefaults(records, catalog), healedNodes };
}

/**
 * A value that is not a plain object is ignored and stays in the node data. An empty object counts
 * as settings.
 */
function voiceSettings({ ext }: PloqInteraction): Record<string, unknown> | undefined {
  const settings = ext?.[OFFICIAL_VOICE_ID];
  return isPlainObject(settings) ? settings : undefined;
}

function bindingFor(nodeId: string, viewId: string, settings: Record<string, unknown>): PloqExtensionBinding {
  // Settings without the flag give an enabled binding; just an explicit false disables it.
  const { enabled, ...config } = settings;
  return {
    id: `official:${OFFICIAL_VOICE_ID}:${viewId}:${nodeId}`,
    viewId,
    nodeId,
    config,
    enabled: enabled !== false,
  };
}

/** Moves old voice settings into bindings. Returns the same snapshot if there are none. */
export function healVoiceLayerSnapshot(
  snapshot: PloqSnapshot,
  catalog: OfficialExtensionCatalog = officialExtensionCatalog,
): PloqSnapshot {
  const { officialExtensions, healedNodes } = healVoiceLayerBindings(snapshot, catalog);
  if (healedNodes.length === 0) return snapshot;
  // Chapters and interactions without voice settings keep their identity, so comparisons by
  // reference see no change in them.
  const chapters = snapshot.chapters.map((chapter) =>
    chapter.interactions.some(voiceSettings)
      ? { ...chapter, interactions: chapter.interactions.map(withoutVoiceSettings) }
      : chapter,
  );
  return { ...snapshot, chapters, officialExtensions };
}

function withoutVoiceSettings(interaction: PloqInteraction): PloqInteraction {
  if (!voiceSettings(interaction)) return interaction;
  // Takes out the one key into a new object, so other extension data survives and the original
  // node is not modified.
  const { [OFFICIAL_VOICE_ID]: _, ...ext } = interaction.ext;
  return { ...interaction, ext };
}
