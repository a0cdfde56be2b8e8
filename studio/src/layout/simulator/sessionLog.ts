/** The console's texts about a play-through. Nodes and variables have the names that the author gave them. */
import type { PloqInteraction, PloqScene, PloqSnapshot, VariableValue } from '#schema';
import { translate } from '#studio/i18n/language.tsx';

type Work = PloqSnapshot | null | undefined;
type VariableMap = Readonly<Record<string, VariableValue>>;

/**
 * `from` is undefined for a key that was added, and `to` for one that was removed.
 */
export interface VariableDelta {
  key: string;
  from?: VariableValue;
  to?: VariableValue;
}

const MAX_LABEL_LEN = 40;

const clip = (text: string): string => (text.length > MAX_LABEL_LEN ? `${text.slice(0, MAX_LABEL_LEN)}…` : text);

/**
 * Empty parts are dropped before joining: number '3' and label '雨夜' give "3 雨夜", while a label
 * alone gets no leading space. The slugline steps in only for a missing or empty label.
 */
function composeNodeName(
  { number, label, slugline }: Partial<Pick<PloqScene | PloqInteraction, 'number' | 'label' | 'slugline'>>,
  id: string,
): string {
  const name = [number, label || slugline].filter(Boolean).join(' ').trim();
  // The id stays outside the clipping, so two nodes whose long names begin alike can still be told
  // apart.
  return name ? `${clip(name)} (${id})` : id;
}

/**
 * Searches every chapter in order and takes the first match. Without a work, or for an id that
 * isn't in it, the bare id is the label.
 */
function nodeLabel(work: Work, kind: 'scenes' | 'interactions', id: string): string {
  const nodes = work?.chapters.flatMap((chapter): (PloqScene | PloqInteraction)[] => chapter[kind]);
  const node = nodes?.find((candidate) => candidate.id === id);
  return node ? composeNodeName(node, id) : id;
}

const sceneLabel = (work: Work, sceneId: string): string => nodeLabel(work, 'scenes', sceneId);
export const interactionLabel = (work: Work, interactionId: string): string =>
  nodeLabel(work, 'interactions', interactionId);

const LOCAL = 'local:';

/**
 * Only a prefix at the start goes, and only one: `global:coins` becomes `coins`, which lets a
 * scoped key find the declared variable or prop.
 */
const stripKeyPrefix = (key: string): string => key.replace(/^(global|local):/, '');

const findProp = (work: Work, key: string) => work?.variables.props.find(({ id }) => id === stripKeyPrefix(key));

/**
 * Declared variables are tried before props, so a name used by both gets the variable's label. A
 * key that matches neither shows its bare name, marked as temporary if it is local.
 */
function variableLabel(work: Work, key: string): string {
  const bare = stripKeyPrefix(key);
  const variable = work?.variables.importantInfo.find(({ name }) => name === bare);
  if (variable) return clip(variable.displayName || variable.name);
  const prop = findProp(work, key);
  if (prop) return clip(prop.name || prop.id);
  return key.startsWith(LOCAL) ? translate('play_log.temporary', '[临时] {bare}', { bare }) : bare;
}

const isPropKey = (work: Work, key: string): boolean => Boolean(findProp(work, key));

function formatValue(value: VariableValue | undefined): string {
  if (value === undefined) return translate('play_log.undefined', '未定义');
  if (typeof value === 'boolean') return value ? translate('play_log.yes', '是') : translate('play_log.no', '否');
  return String(value);
}

/** Lists the variables that changed; none if there is nothing to compare with. */
export function diffVariables(before: VariableMap | null, after: VariableMap | null): VariableDelta[] {
  // An empty list here means that a first or missing snapshot isn't reported as if every variable
  // had just changed.
  if (!before || !after) return [];
  // Spreading both maps yields each key once, including those that only one side has. Values are
  // compared with `!==`, so 1 and true count as different.
  return Object.keys({ ...before, ...after })
    .filter((key) => before[key] !== after[key])
    .map((key) => ({ key, from: before[key], to: after[key] }))
    .toSorted((a, b) => a.key.localeCompare(b.key));
}

export function formatVariableChangeLines(work: Work, deltas: readonly VariableDelta[], reason: string): string[] {
  // An empty reason stays empty, which leaves out the parentheses too.
  const suffix = reason && `（${reason}）`;
  return deltas.map(({ key, from, to }) => {
    const label = variableLabel(work, key);
    // For a prop, only exactly `true` counts as gained. A change to false and the removal of the
    // key both read as lost.
    if (isPropKey(work, key))
      return translate('play_log.prop', '[道具] {value}「{label}」{suffix}', {
        value: to === true ? translate('play_log.gained', '获得') : translate('play_log.lost', '失去'),
        label,
        suffix,
      });
    return translate('play_log.variable', '[变量] {label} {value} → {value2}{suffix}', {
      label,
      value: formatValue(from),
      value2: formatValue(to),
      suffix,
    });
  });
}

export function describeSceneChange(
  work: Work,
  sceneId: string,
  visitedSceneIds: readonly string[],
  currentSceneId: string | null,
): { text: string; rewind: boolean } {
  // A jump to the current scene isn't a rewind, even though that scene is among the visited ones.
  const rewind = sceneId !== currentSceneId && visitedSceneIds.includes(sceneId);
  return {
    text: translate('play_log.scene', '[场景] {value} → {value2}', {
      value: rewind ? translate('play_log.back', '回溯') : translate('play_log.on', '跳转'),
      value2: sceneLabel(work, sceneId),
    }),
    rewind,
  };
}

export function describeChangeReason(work: Work, previousId: string | null, nextId: string): string {
  // The empty string fits `formatVariableChangeLines`, which then adds no suffix.
  if (!previousId || !nextId || previousId === nextId) return '';
  return translate('play_log.scene_2', '场景 {value} → {value2}', {
    value: sceneLabel(work, previousId),
    value2: sceneLabel(work, nextId),
  });
}
