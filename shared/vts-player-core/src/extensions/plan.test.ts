/*
 * Runs buildExtensionPlan on small hand-made snapshots and compares the extensions, bindings and
 * diagnostics that come out. The helpers binding, ordinary and record build the snapshot parts,
 * and plan turns a target name into a host profile and shortens the result to lists of ids and
 * codes. The early tests use the built-in catalog, while the last two pass their own through
 * catalogOf so that they can provoke conflicts and adoptions. Diagnostics are compared as ordered
 * lists, so a change in the order of the planning steps shows up here as well.
 */
import { expect, test } from 'vitest';
import {
  extensionFingerprint,
  type PloqExtensionBinding,
  PloqExtensionBindingSchema,
  type PloqExtensionView,
  type PloqOfficialExtension,
  type PloqRuntimeExtension,
  PloqRuntimeExtensionSchema,
  validateConfigSchema,
} from '#schema';
import { activeModuleReplacementSlots } from './activeViews.ts';
import { type OfficialExtensionDefinition, officialExtensionCatalog } from './catalog.ts';
import { resolveHostProfile } from './hostProfiles.ts';
import { isOfficialVersionCompatible } from './officialRecords.ts';
import { buildExtensionPlan, type ExtensionPlanInput } from './plan.ts';

/**
 * Parsing fills in the schema defaults. The tests rely on a binding being enabled unless they say
 * otherwise.
 */
const binding = (more: Partial<PloqExtensionBinding> = {}) => PloqExtensionBindingSchema.parse({ id: 'b', ...more });

/**
 * The default binding names neither view nor node, yet it is enabled, which is enough for the
 * planner to count the extension as mounted.
 */
const ordinary = (id: string, views: PloqExtensionView[], bindings = [binding()]): PloqRuntimeExtension =>
  PloqRuntimeExtensionSchema.parse({
    id,
    version: '1.0.0',
    code: 'export {}',
    digest: 'a'.repeat(64),
    source: { channel: 'dev', entry: 'main.ts', files: {}, digest: 'a'.repeat(64) },
    views,
    bindings,
  });

/**
 * An empty binding list makes the planner use the default bindings of the definition, so a bare
 * record still yields bindings where the definition has some.
 */
const record = (name: string, more: Partial<PloqOfficialExtension> = {}): PloqOfficialExtension => ({
  id: `ext.vantoro.${name}`,
  version: '1.0.0',
  enabled: true,
  bindings: [],
  ...more,
});

/**
 * The target is taken out of the options because the planner wants a resolved profile. It must be
 * one that resolveHostProfile knows. The common id prefix is cut from ids and codes to keep the
 * expectations short.
 */
function plan(
  snapshot: ExtensionPlanInput['snapshot'],
  { target = 'standalone-web', ...more }: Partial<ExtensionPlanInput> & { target?: string } = {},
) {
  const result = buildExtensionPlan({ snapshot, profile: resolveHostProfile(target)!, ...more });
  return {
    ...result,
    ids: result.official.map(({ definition }) => definition.id.replace('ext.vantoro.', '')),
    ordinaryIds: result.ordinary.map(({ artifact }) => artifact.id),
    codes: result.diagnostics.map(({ code, extensionId }) => `${code} ${extensionId.replace('ext.vantoro.', '')}`),
  };
}

test('every built-in definition keeps the rules of the settings format', () => {
  const definitions = officialExtensionCatalog.list();
  const views = definitions.flatMap((definition) => definition.views);
  const inspectorSchemas = views.flatMap(({ inspectorSchema }) => (inspectorSchema ? [inspectorSchema] : []));
  const stored = definitions.flatMap(({ viewConfigSchemas = {} }) => Object.values(viewConfigSchemas));
  // Getting an equal schema back means that validation neither rejected nor altered any part of
  // it.
  for (const schema of [...inspectorSchemas, ...stored]) expect(validateConfigSchema(schema)).toEqual(schema);
  expect(stored.filter((schema) => '__testBench' in schema)).toEqual([]);
});

test('a work without records gets the defaults; one with records gets those, each with its bindings', () => {
  const bare = plan({});
  expect(bare.ids).toEqual(['starchart', 'chapters', 'voice-intent']);
  expect(bare.official[0]).toMatchObject({
    source: 'catalog-default',
    bindings: [{ id: 'official:ext.vantoro.starchart:button' }, { id: 'official:ext.vantoro.starchart:starmap' }],
  });
  expect(bare.official[2]?.bindings).toEqual([]);

  // One record is enough to switch off the defaults: voice-intent is not recorded here and so is
  // not planned, and the disabled starchart disappears without a diagnostic.
  const recorded = plan({ officialExtensions: [record('chapters'), record('starchart', { enabled: false })] });
  expect(recorded.ids).toEqual(['chapters']);
  expect(recorded.official[0]).toMatchObject({ source: 'project', bindings: [{ viewId: 'list' }] });
  expect(recorded.codes).toEqual([]);
});

test('official extensions that the host can’t provide are refused one by one', () => {
  const officialExtensions = [
    record('future'),
    record('starchart', { version: '2.0.0' }),
    record('commerce'),
    record('chapters'),
  ];
  // The unknown id is reported first because records are matched against the catalog before any
  // candidate is examined. The other refusals follow in candidate order.
  const { ids, codes } = plan({ officialExtensions }, { target: 'cocos' });
  expect(ids).toEqual(['chapters']);
  expect(codes).toEqual([
    'OFFICIAL_CATALOG_MISSING future',
    'OFFICIAL_VERSION_MISMATCH starchart',
    'OFFICIAL_TARGET_UNSUPPORTED commerce',
  ]);
  // Compatible means the same major version and a catalog that is not older than the record.
  // Pre-release and build suffixes do not prevent a match.
  const compatible = [
    ['1.2.0', '1.2.0'],
    ['1.2.0', '1.9.0'],
    ['1.2.0-rc.1', '1.2.5+7'],
  ] as const;
  for (const [recorded, catalog] of compatible) expect(isOfficialVersionCompatible(recorded, catalog)).toBe(true);
  // The catalog is older, then a major version ahead, and last the recorded version lacks its
  // third number.
  const incompatible = [
    ['1.2.0', '1.1.9'],
    ['1.2.0', '2.0.0'],
    ['1.0', '1.0.0'],
  ] as const;
  for (const [recorded, catalog] of incompatible) expect(isOfficialVersionCompatible(recorded, catalog)).toBe(false);
});

test('ordinary extensions run where the host executes them, once they are mounted', () => {
  const overlay: PloqExtensionView = { id: 'v', slot: 'overlay' };
  const mounted = ordinary('mounted', [overlay, { id: 'home', slot: 'entry' }]);
  // Its one binding is disabled, so it counts as not mounted, whereas the next extension is
  // switched off as a whole and stays out even of a preview.
  const loose = ordinary('loose', [overlay], [binding({ enabled: false })]);
  const off = { ...ordinary('off', [overlay]), enabled: false };
  const runtimeExtensions = [mounted, loose, off];

  const web = plan({ runtimeExtensions });
  expect(web).toMatchObject({ ordinaryIds: ['mounted'], codes: [], hasEntryView: true });
  expect(web.ordinary[0]).toEqual({ artifact: mounted, revision: JSON.stringify(extensionFingerprint(mounted)) });
  // A preview adds the loose extension and marks it. It also takes in official definitions that
  // are not on by default, which gives five instead of three.
  const preview = plan({ runtimeExtensions }, { includeUnbound: true });
  expect(preview.ordinary.map(({ previewOnly }) => previewOnly)).toEqual([undefined, true]);
  expect(preview.ids).toHaveLength(5);
  // This profile does not execute ordinary extensions. The mounted one alone is reported, since
  // the loose one would not have run anyway, and its entry view no longer counts.
  const platform = plan({ runtimeExtensions }, { target: 'platform-web' });
  expect(platform).toMatchObject({
    ordinaryIds: [],
    codes: ['ORDINARY_STRIPPED_BY_PROFILE mounted'],
    hasEntryView: false,
  });
});

test('an ordinary extension replaces the official star chart’s dialog but not its button', () => {
  const runtimeExtensions = [
    ordinary('map', [{ id: 'chart', slot: 'module:starchart' }]),
    ordinary('list', [{ id: 'list', slot: 'module:chapterList' }]),
  ];
  // Replacing the chapter list leaves the chapters extension without views, so it drops out, while
  // starchart keeps its button. No missing surface is reported, because the surface of a replaced
  // slot counts as provided.
  const { official, ids, codes } = plan({ runtimeExtensions });
  expect(ids).toEqual(['starchart', 'voice-intent']);
  expect(official[0]?.views.map(({ id }) => id)).toEqual(['button']);
  expect(codes).toEqual([]);
  expect(activeModuleReplacementSlots({ runtimeExtensions })).toEqual(
    new Set(['module:starchart', 'module:chapterList']),
  );
});

test('a node takes one interaction layer, and ordinary extensions ask first', () => {
  const game = ordinary(
    'game',
    [
      { id: 'play', slot: 'interaction' },
      { id: 'top', slot: 'overlay' },
    ],
    [
      binding({ id: 'b1', viewId: 'play', nodeId: 'n1' }),
      binding({ id: 'b2', viewId: 'play', nodeId: ' n1 ' }),
      binding({ id: 'b3', viewId: 'play' }),
      binding({ id: 'b4', viewId: 'top' }),
    ],
  );
  // v1 loses n1 to the ordinary extension. v2 names no view but has a node, so it claims n2. v3 is
  // disabled and therefore stays without claiming anything.
  const voice = record('voice-intent', {
    bindings: [
      binding({ id: 'v1', viewId: 'input', nodeId: 'n1' }),
      binding({ id: 'v2', nodeId: 'n2' }),
      binding({ id: 'v3', viewId: 'input', nodeId: 'n1', enabled: false }),
    ],
  });
  const result = plan({ runtimeExtensions: [game], officialExtensions: [voice] });
  const idsOf = (bindings?: PloqExtensionBinding[]) => bindings?.map(({ id }) => id);
  expect(idsOf(result.ordinary[0]?.artifact.bindings)).toEqual(['b1', 'b4']);
  // The revision must match the artifact after bindings were dropped, not the one in the snapshot.
  expect(result.ordinary[0]?.revision).toBe(JSON.stringify(extensionFingerprint(result.ordinary[0]!.artifact)));
  expect(idsOf(result.official[0]?.bindings)).toEqual(['v2', 'v3']);
  expect(result.codes).toEqual(['RUNTIME_SLOT_CONFLICT game', 'RUNTIME_SLOT_CONFLICT voice-intent']);
  expect(result.diagnostics[1]?.message).toContain(
    '节点 n1 已有启用的交互游戏层（game:b1），ext.vantoro.voice-intent:v1',
  );
});

/**
 * Starts from the chapters definition, so definitions made without other views share its popup
 * surface and collide.
 */
const definition = (id: string, more: Partial<OfficialExtensionDefinition>): OfficialExtensionDefinition => ({
  ...officialExtensionCatalog.get('ext.vantoro.chapters')!,
  id,
  ...more,
});
const catalogOf = (...definitions: OfficialExtensionDefinition[]) => ({
  get: (id: string) => definitions.find((candidate) => candidate.id === id),
  list: () => definitions,
});

test('surface conflicts and buttons that open nothing are reported, yet planned', () => {
  const catalog = catalogOf(
    definition('a', {}),
    definition('b', { deprecated: true }),
    definition('c', { views: [{ id: 'button', slot: 'hudItem', opens: 'gone' }] }),
  );
  // The first definition in catalog order owns the surface, so the diagnostic falls on b. The
  // deprecation comes before it because it is noted before surfaces are checked.
  const { ids, codes } = plan({}, { catalog });
  expect(ids).toEqual(['a', 'b', 'c']);
  expect(codes).toEqual([
    'OFFICIAL_EXTENSION_DEPRECATED b',
    'OFFICIAL_SURFACE_CONFLICT b',
    'OFFICIAL_BINDING_VIEW_MISSING c',
  ]);
});

test('an extension that became official hands its bindings over, if every view has a successor', () => {
  const list: PloqExtensionView = { id: 'list', slot: 'modal' };
  const runtimeExtensions = [
    ordinary('old', [list], [binding({ id: 'mine', config: { size: 3 } })]),
    ordinary('twin', [list]),
    ordinary('bigger', [list, { id: 'extra', slot: 'overlay' }]),
    ordinary('lost', [list]),
  ];
  // The first alias wins: old takes a, so twin comes too late. bigger has a view that a lacks, and
  // lost points at an id that the catalog does not hold.
  const aliases = { old: 'a', twin: 'a', bigger: 'a', lost: 'gone' };
  // With defaultEnabled off, a can enter the plan through adoption alone.
  const result = plan(
    { runtimeExtensions },
    { aliases, catalog: catalogOf(definition('a', { defaultEnabled: false })) },
  );
  // Adoption makes up a record, hence the project source, and the binding keeps its id and config.
  // The extensions that were not adopted go on as ordinary ones.
  expect(result.official).toMatchObject([{ source: 'project', bindings: [{ id: 'mine', config: { size: 3 } }] }]);
  expect(result.ordinaryIds).toEqual(['twin', 'bigger', 'lost']);
  expect(result.codes).toEqual([
    'BUILTIN_EXTENSION_ADOPTED old',
    'BUILTIN_ALIAS_CONFLICT twin',
    'BUILTIN_VIEW_MISMATCH bigger',
    'BUILTIN_ALIAS_CONFLICT lost',
  ]);
});
