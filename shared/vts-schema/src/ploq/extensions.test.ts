/*
 * Extension records are parsed here to see which gaps are filled in and which issues are raised.
 * Most tests start from one minimal valid record, add members to it and compare the issues in a
 * short form made by a helper. The rest cover the form of official ids and the tags derived from a
 * list of views.
 */
import { expect, test } from 'vitest';
import {
  deriveExtensionSlotTags,
  PloqOfficialExtensionSchema,
  type PloqExtensionView,
  PloqRuntimeExtensionSchema,
} from './extensions.ts';

const minimal = {
  id: 'my-game',
  version: '1.0.0',
  code: 'export {}',
  digest: 'a'.repeat(64),
  source: { channel: 'dev', entry: 'main.ts', files: {}, digest: 'b'.repeat(64) },
};
/**
 * Gives each issue as its path and the message up to the first colon, such as "views.0.opens
 * OPENS_UNKNOWN_SURFACE". The result is undefined when the record is valid, which is what
 * toBeUndefined tests below.
 */
const issuesOf = (more: object) =>
  PloqRuntimeExtensionSchema.safeParse({ ...minimal, ...more }).error?.issues.map(
    ({ path, message }) => `${path.join('.')} ${message.split(':')[0]}`,
  );

test('a record of an older bundle is completed', () => {
  expect(PloqRuntimeExtensionSchema.parse(minimal)).toEqual({
    ...minimal,
    enabled: true,
    css: '',
    assets: {},
    dependencies: {},
    configSchema: {},
    viewConfigs: {},
    trust: 'unknown',
    capabilities: [],
    views: [],
    bindings: [],
    source: { ...minimal.source, kind: 'ordinary' },
  });
  expect(issuesOf({ capabilities: ['media.capture'] })).toBeUndefined();
  const { source: _, ...withoutSource } = minimal;
  expect(PloqRuntimeExtensionSchema.safeParse(withoutSource).success).toBe(false);
  expect(issuesOf({ digest: 'A'.repeat(64) })).toHaveLength(1);
  const inFolder = (name: string) => issuesOf({ source: { ...minimal.source, directory: `extensions-dev/${name}` } });
  expect(inFolder('my.game')).toBeUndefined();
  for (const name of ['.git', '..', 'a/b', '']) expect(inFolder(name)).toHaveLength(1);
});

test('one record reports every rule that it breaks', () => {
  // The last view names no surface but still clashes with the third, which claims "pop": a modal's
  // id serves as its surface.
  const views = [
    { id: 'hud', slot: 'hudItem', overlayLayer: 'hud', opens: 'nowhere' },
    { id: 'top', slot: 'overlay', lane: 'system', opens: 'pop', button: {} },
    { id: 'side', slot: 'drawer', lane: 'system', surface: 'pop' },
    { id: 'pop', slot: 'modal' },
  ];
  const score = [{ name: 'score', label: '得分', defaultValue: 0 }];
  const broken = {
    views,
    viewResultVariables: { gone: score, top: score },
    engineRange: '^2.0.0',
    configSchema: { speed: {} },
  };
  // The order of the issues is compared too. The bad configSchema comes first and doesn't keep the
  // rules across views from being reported.
  expect(issuesOf(broken)).toEqual([
    'configSchema CONFIG_SCHEMA_INVALID',
    'views.0.overlayLayer OVERLAY_LAYER_SLOT_MISMATCH',
    'views.1.opens OPENS_SLOT_MISMATCH',
    'views.1.button BUTTON_SLOT_MISMATCH',
    'views.1.surface SURFACE_FIELD_SLOT_MISMATCH',
    'views.1.lane LANE_SLOT_MISMATCH',
    'views.2.lane LANE_SLOT_MISMATCH',
    'viewResultVariables.gone RESULT_VARIABLES_VIEW_NOT_FOUND',
    'viewResultVariables.top RESULT_VARIABLES_SLOT_MISMATCH',
    'views.3.surface SURFACE_DUPLICATE',
    'views.0.opens OPENS_UNKNOWN_SURFACE',
    'engineRange ENGINE_RANGE_MISMATCH',
  ]);
  // The trust level changes the outcome: of the twelve issues above, two are left.
  expect(issuesOf({ ...broken, trust: 'full' })).toHaveLength(2);
});

test('a view that replaces the star chart owns its surface', () => {
  const chart = { id: 'chart', slot: 'module:starchart' };
  const own = { id: 'own', slot: 'modal', surface: 'starmap' };
  const button = { id: 'button', slot: 'hudItem', opens: 'starmap' };
  // The chart names no surface, yet "starmap" can be opened. The button stands before it, so the
  // target of `opens` may come later in the list.
  expect(issuesOf({ views: [button, chart] })).toBeUndefined();
  expect(issuesOf({ views: [{ ...button, opens: 'chapters' }, chart] })).toEqual([
    'views.0.opens OPENS_UNKNOWN_SURFACE',
  ]);
  expect(issuesOf({ views: [chart, own] })).toEqual(['views.1.surface SURFACE_DUPLICATE']);
  // The same two views clash in the other order, so the position in the list matters.
  expect(issuesOf({ views: [own, chart] })).toBeUndefined();
});

test('official ids have a fixed form', () => {
  const read = (id: string) => PloqOfficialExtensionSchema.safeParse({ id, version: '1.0.0' });
  expect(read('ext.vantoro.voice-intent').data).toMatchObject({ enabled: true, bindings: [] });
  // In turn: a capital letter, a leading hyphen, a part too few and a part too many.
  for (const id of ['ext.vantoro.Voice', 'ext.-v.a', 'ext.a', 'ext.a.b.c']) {
    expect(read(id).error?.issues[0]?.message).toBe('官方扩展 id 必须形如 ext.<publisher>.<name>（小写 + 连字符）');
  }
});

test('slot tags follow the views, and only a named surface makes a star chart', () => {
  const button: PloqExtensionView = { id: 'b', slot: 'hudItem' };
  const popup: PloqExtensionView = { id: 'starmap', slot: 'modal' };
  expect(deriveExtensionSlotTags([button, { ...popup, surface: 'starmap' }])).toEqual(['starchart', 'button', 'popup']);
  // The id "starmap" alone brings no "starchart" tag. Two buttons give one tag, and "button" comes
  // first although the popup leads the list.
  expect(deriveExtensionSlotTags([popup, button, button])).toEqual(['button', 'popup']);
});
