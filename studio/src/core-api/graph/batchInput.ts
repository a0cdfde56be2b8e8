/** Renames the fields of a story branch before validation, since models use many names for them. */
import { isPlainObject } from '#schema';

type Raw = Record<string, unknown>;

const asRecord = (value: unknown): Raw | undefined => (isPlainObject(value) ? value : undefined);

/**
 * Gives the first candidate that has text once trimmed, or an empty string if there is none: 5, "
 * " and " A " give "A".
 */
const asText = (...candidates: unknown[]): string =>
  candidates.map((candidate) => (typeof candidate === 'string' ? candidate.trim() : '')).find(Boolean) ?? '';

/** Copies aliased fields to their proper names. A value that isn't a record is left for the schema to refuse. */
function renamed(value: unknown, aliases: Record<string, string[]>): unknown {
  const record = asRecord(value);
  if (!record) return value;
  // Works on a copy, so the caller's input stays as it was. The aliased fields remain beside the
  // proper ones.
  const result = { ...record };
  for (const [name, others] of Object.entries(aliases)) {
    // The proper name is tried first, so an alias only fills in for a missing or blank value. If
    // no field has text, the original value is kept, so that a wrong type such as a number still
    // reaches the schema.
    result[name] = asText(...[name, ...others].map((field) => record[field])) || record[name];
  }
  // A valid endingType takes precedence over isEnding.
  const hasEnding = record.endingType === 'victory' || record.endingType === 'failure';
  if (!hasEnding && typeof record.isEnding === 'boolean') result.endingType = record.isEnding ? 'victory' : 'failure';
  return result;
}

const eachRenamed = (list: unknown, aliases: Record<string, string[]>): unknown =>
  Array.isArray(list) ? list.map((item) => renamed(item, aliases)) : list;

export function normalizeBatchCreateStoryBranchInput(input: unknown): unknown {
  const request = asRecord(input);
  if (!request) return input;
  const scenes = eachRenamed(request.scenes, { name: ['label'], summary: ['description'] });
  // Read after the renaming, so a first scene that has only a `label` can still lend its name to
  // the branch.
  const firstScene = Array.isArray(scenes) ? asRecord(scenes[0]) : undefined;
  const interaction = asRecord(renamed(request.interaction, { name: ['label'] }));
  const options = eachRenamed(interaction?.options, { label: ['text'], targetSceneName: ['targetSceneLabel'] });
  return {
    ...request,
    branchName: asText(request.branchName, request.branch_name, request.label, firstScene?.name) || request.branchName,
    scenes,
    interaction: interaction ? { ...interaction, options } : request.interaction,
    mergeConnections: eachRenamed(request.mergeConnections, {
      from: ['source', 'sourceLabel'],
      to: ['target', 'targetLabel'],
    }),
  };
}
