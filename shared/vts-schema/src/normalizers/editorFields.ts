/** Removes the editor's own fields from an exported work. */
const EDITOR_ONLY_KEYS: ReadonlySet<string> = new Set(['isLocked', 'editorHidden']);
const BACKUP_KEYS: ReadonlySet<string> = new Set(['freeTransform', 'freeAnchor']);

/** Copies a value without the given fields of its stickers. Other records, as an extension's settings, keep theirs. */
function stripWith<T>(value: T, keys: ReadonlySet<string>): T;
function stripWith(value: unknown, keys: ReadonlySet<string>): unknown {
  if (Array.isArray(value)) return value.map((member) => stripWith(member, keys));
  if (typeof value !== 'object' || value === null) return value;
  const isSticker = 'transform' in value && 'visual' in value;
  const kept = Object.entries(value).filter(([key]) => !isSticker || !keys.has(key));
  return Object.fromEntries(kept.map(([key, member]) => [key, stripWith(member, keys)]));
}

export const stripEditorOnlyFields = <T>(value: T): T => stripWith(value, EDITOR_ONLY_KEYS);

export const stripStageEditorBackups = <T>(value: T): T => stripWith(value, BACKUP_KEYS);
