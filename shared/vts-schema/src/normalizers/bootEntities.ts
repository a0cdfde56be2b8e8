/** Repairs entities of the default loading screen. Conditions that the author has changed stay. */
type RawRecord = Record<string, unknown>;

/** Returns a repaired copy, or the same object if there is nothing to repair. */
type Healer = <T extends object>(entity: T) => T;

const TEMPLATE_CONDITION_KEYS: ReadonlySet<string> = new Set([
  'variableName',
  'operator',
  'compareValue',
  'compareType',
  'compareVariable',
]);

/** Whether a condition is still the default one, "shown while the variable isn't empty". */
function isTemplateCondition(condition: unknown, variableName: string): boolean {
  if (typeof condition !== 'object' || condition === null || Array.isArray(condition)) return false;
  const raw = condition as RawRecord;
  return (
    Object.keys(raw).every((key) => TEMPLATE_CONDITION_KEYS.has(key)) &&
    raw.variableName === variableName &&
    raw.operator === '!=' &&
    raw.compareValue === '' &&
    (raw.compareType === undefined || raw.compareType === 'value') &&
    (raw.compareVariable === undefined || raw.compareVariable === '')
  );
}

function isBootEntity(entity: RawRecord, id: string, type: string, variableName: string): boolean {
  return (
    entity.id === id &&
    entity.type === type &&
    entity.defaultVisibility === 'variable_match' &&
    isTemplateCondition(entity.visibilityCondition, variableName)
  );
}

const memberOf = (value: unknown, key: string): unknown => (value as RawRecord | null | undefined)?.[key];

function alwaysVisible<T extends object>(entity: T): T {
  const { visibilityCondition: _condition, ...rest } = entity as RawRecord;
  return { ...rest, defaultVisibility: 'visible' } as T;
}

/** Makes a video from the project's assets visible: by default it shows only while the host supplies its URL. */
export const normalizeBootVideoAssetVisibility: Healer = (entity) => {
  const raw = entity as RawRecord;
  const usesAsset =
    isBootEntity(raw, 'boot-video', 'video', 'global:__boot_video_url') &&
    memberOf(raw.video, 'sourceType') === 'asset';
  return usesAsset ? alwaysVisible(entity) : entity;
};

export const normalizeBootCoverAssetVisibility: Healer = (entity) => {
  const raw = entity as RawRecord;
  const usesAsset =
    isBootEntity(raw, 'boot-cover', 'image', 'global:__boot_cover_url') &&
    memberOf(raw.visual, 'backgroundSourceType') === 'asset';
  return usesAsset ? alwaysVisible(entity) : entity;
};

/** Shows the retry button whenever the host offers a retry. The older default showed it only after an error. */
export const normalizeBootRetryVisibility: Healer = (entity) => {
  if (!isBootEntity(entity as RawRecord, 'boot-retry', 'button', 'global:__boot_error')) return entity;
  const visibilityCondition = { variableName: 'global:__boot_show_retry', operator: '==', compareValue: true };
  return { ...entity, visibilityCondition };
};

const COVER_FITS: ReadonlySet<unknown> = new Set(['cover', 'contain', 'nine_slice']);

/** Makes the cover fill the screen by cropping, if its stored fit is missing or would stretch it. */
export const normalizeBootCoverFit: Healer = (entity) => {
  const { id, type, visual } = entity as RawRecord;
  if (id !== 'boot-cover' || type !== 'image' || typeof visual !== 'object' || visual === null) return entity;
  if (COVER_FITS.has(memberOf(visual, 'imageFit'))) return entity;
  return { ...entity, visual: { ...visual, imageFit: 'cover' } };
};

export const healBootEntity: Healer = (entity) =>
  normalizeBootCoverFit(
    normalizeBootRetryVisibility(normalizeBootCoverAssetVisibility(normalizeBootVideoAssetVisibility(entity))),
  );
