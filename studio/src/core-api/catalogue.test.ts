/** What holds for every operation. The cases come from the parameter schemas, so a new operation is covered at once. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ASSET_REFERENCE, ingestPloqEntries, PloqThemeSchema } from '#schema';
import english from '#studio/i18n/en.json';
import { lookup } from '#studio/i18n/language.tsx';
import chinese from '#studio/i18n/zh.json';
import { createTestExtension } from '#studio/player-extensibility/mounts/testExtension.ts';
import { packPloqEntries } from '#studio/state/bundle/pack.ts';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { getView, setView } from '#studio/state/view/viewState.ts';
import { ALL_CORE_APIS } from './catalogue.ts';
import { openTestStudio } from './testStudio.ts';
import { apiToMcpTool, schemaToJsonSchema } from './toolDescriptors.ts';

const viewBefore = getView();
afterEach(() => setView(viewBefore));
beforeEach(() => void vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} }));

interface Schema {
  type?: string;
  properties?: Record<string, Schema>;
  required?: string[];
  items?: Schema;
  enum?: unknown[];
  const?: unknown;
  anyOf?: Schema[];
  oneOf?: Schema[];
  minimum?: number;
  minItems?: number;
}

type Arguments = Record<string, unknown>;

function buildWork() {
  const stage = {
    outputs: [{ id: 'go', name: '走' }],
    entities: [{ id: 'shape', type: 'polygon', triggerBinding: { mode: 'output', outputId: 'go' } }],
    localVariables: [{ id: 'tries', name: 'tries', type: 'number', defaultValue: 0 }],
  };
  const work = story(
    {
      scenes: [scene('a', [4, 10], { isEntry: true }), scene('b', [10], { isEntry: false })],
      interactions: [choice('q', [], { stage }), choice('plain', ['go'])],
      connections: ['a at-10 q'],
    },
    { scenes: [scene('far', [10], { isEntry: true })] },
  );
  const shown = { description: '', iconAssetId: '' };
  const kept = { isPersistent: true, detailAssetId: '', category: 'item' as const, relatedCharacters: [] };
  work.variables.importantInfo.push({ name: 'trust', displayName: '信任', initialValue: 0, ...shown });
  work.variables.props.push({ id: 'prop-1', name: '钥匙', defaultValue: false, ...shown, ...kept });
  work.main.themes.push(PloqThemeSchema.parse({ id: 'night', name: '夜', nodeType: 'interaction' }));
  const bindings = [{ id: 'mounted', viewId: 'roll', nodeId: 'q', enabled: true, config: {} }];
  return { ...work, runtimeExtensions: [createTestExtension('dice', ['roll'], { bindings })] };
}

const WORK = buildWork();

/** By the name of a field: what that work has. */
const KNOWN: Arguments = {
  chapterIndex: 0,
  nodeId: 'q',
  nodeIds: ['b'],
  interactionId: 'q',
  sceneId: 'a',
  sceneIds: ['b'],
  sourceNodeId: 'b',
  targetNodeId: 'a',
  handleId: 'at-4',
  entityId: 'shape',
  outputId: 'go',
  optionId: 'go',
  themeId: 'night',
  extensionId: 'dice',
  key: 'trust',
  id: 'prop-1',
  path: 'docs/a.md',
  docId: 'docs/a.md',
};

/** By operation: what else a call needs to succeed. */
const FITTING: Record<string, Arguments> = {
  'fs.readTextFile': { relativePath: 'docs/a.md' },
  'fs.writeTextFile': { relativePath: 'extensions-dev/dice/a.ts' },
  'fs.deletePath': { relativePath: 'extensions-dev/dice' },
  'extensions.readFile': { folderSlug: 'dice', fileName: 'a.ts' },
  'extensions.writeFile': { folderSlug: 'dice', fileName: 'a.ts' },
  'extensions.configureRuntime': { bindings: [{ id: 'moved', viewId: 'roll', nodeId: 'plain' }] },
  'extensions.setViewConfig': { viewId: 'roll' },
  'variables.createVariable': { key: 'fresh' },
  'themes.applyDefaultEndingStage': { variant: 'failure' },
  'themes.updateEndingTheme': { themeId: 'basic-ending' },
  'interaction.configureVoiceIntent': { interactionId: 'plain' },
  'stage.updateLocalVariable': { name: 'tries' },
  'stage.removeLocalVariable': { name: 'tries' },
  'commercial.setTargetRule': { interactionId: 'q', exitId: 'go' },
};

function sampleOf(schema: Schema): unknown {
  const [choiceOfKind] = schema.anyOf ?? schema.oneOf ?? [];
  if (choiceOfKind) return sampleOf(choiceOfKind);
  if ('const' in schema || schema.enum) return schema.const ?? schema.enum?.[0];
  if (schema.type === 'array') return Array.from({ length: schema.minItems ?? 1 }, () => sampleOf(schema.items ?? {}));
  if (schema.type === 'object') {
    return Object.fromEntries((schema.required ?? []).map((name) => [name, sampleOf(schema.properties![name]!)]));
  }
  if (schema.type === 'number' || schema.type === 'integer') return schema.minimum ?? 1;
  return schema.type === 'boolean' ? true : '甲';
}

/** For each field at any depth, the least value around it that gives it one of the values wanted for it. */
function variantsOf(schema: Schema, name: string, valuesFor: (leaf: Schema, name: string) => unknown[]): unknown[] {
  const kinds = schema.anyOf ?? schema.oneOf;
  if (kinds) return kinds.flatMap((kind) => variantsOf(kind, name, valuesFor));
  if (schema.items)
    return variantsOf(schema.items, name, valuesFor).map((item) => Array(schema.minItems ?? 1).fill(item));
  if (!schema.properties) return valuesFor(schema, name);
  return Object.entries(schema.properties).flatMap(([member, inner]) =>
    variantsOf(inner, member, valuesFor).map((value) => ({ ...(sampleOf(schema) as Arguments), [member]: value })),
  );
}

const OPERATIONS = ALL_CORE_APIS.map((definition) => {
  const { properties: fields = {}, required = [] } = schemaToJsonSchema(definition.parameters, true) as Schema;
  // A stage is named by its node, unless it is the loading screen.
  const needed = 'endingSlot' in fields ? [...required, 'nodeId'] : required;
  const least = Object.fromEntries(needed.map((name) => [name, KNOWN[name] ?? sampleOf(fields[name]!)]));
  return { id: definition.id, definition, fields, required, fitting: { ...least, ...FITTING[definition.id] } };
});

test('the author reads the name of every operation in both languages', () => {
  const unnamed = ALL_CORE_APIS.map(({ id }) => `agent_tools.${id.replaceAll('.', '_')}.name`).filter(
    (key) => ![english, chinese].every((texts) => lookup(texts, key)),
  );
  expect(unnamed).toEqual([]);
});

/** The names of all fields, at any depth. */
const fieldsIn = (schema: unknown): string[] =>
  Object.entries(schema ?? {}).flatMap(([keyword, inner]: [string, unknown]) =>
    typeof inner === 'object'
      ? [...(keyword === 'properties' ? Object.keys(inner ?? {}) : []), ...fieldsIn(inner)]
      : [],
  );

/** A model passes these on as it has read them in a theme or a stage. */
const READ_IN_ANSWERS = /^(?:option[A-Z]\w*|free(?:Transform|Anchor)|referenceRatio|source)$/;

test('the tools leave a model room to think, and each field is still described in one of them', () => {
  const tools = ALL_CORE_APIS.map(apiToMcpTool);
  expect(JSON.stringify(tools).length).toBeLessThan(100_000);
  const described = new Set(fieldsIn(tools));
  const accepted = ALL_CORE_APIS.flatMap(({ parameters }) => fieldsIn(schemaToJsonSchema(parameters, true)));
  expect(accepted.filter((name) => !described.has(name) && !READ_IN_ANSWERS.test(name))).toEqual([]);
});

const DONE = 'done';
const WARNED = 'nothing done, and said so';
const SECRET = 'certs/key.mp4';

/** DONE, WARNED, or the refusal's code and message. Throws where the work was harmed or the operation stumbled. */
async function attempt(id: string, args: Arguments): Promise<string> {
  const { read, work } = openTestStudio(WORK, { 'docs/a.md': '# 序', 'extensions-dev/dice/a.ts': '' });
  const before = work();
  // The settings of packages name files too.
  const settings = { project: { readTextFileIfExists: async () => null } };
  if (id === 'assets.findOrphanAssets') vi.stubGlobal('vantoroDesktop', settings);
  const answer = async () => JSON.parse(await read(id, args)) as { warnings?: string[] } | null;
  const [outcome] = await Promise.allSettled([answer()]);
  const failure: unknown = outcome.status === 'rejected' ? outcome.reason : null;
  const complain = (problem: string): never => {
    throw new Error(`${id} ${JSON.stringify(args)}: ${problem}`, { cause: failure });
  };
  if (outcome.status === 'fulfilled') {
    if (work() === before) return outcome.value?.warnings?.length ? WARNED : DONE;
    const files = packPloqEntries(work());
    if ([...files.values()].some((text) => text.includes(SECRET))) complain('stored a forbidden path');
    ingestPloqEntries(Object.fromEntries(files), { onWarning: ({ message }) => complain(message) });
    return DONE;
  }
  if (work() !== before) return complain('failed, and changed the work');
  if (!(failure instanceof StudioApiError) || failure.details instanceof TypeError) return complain(String(failure));
  return `${failure.errorCode} ${failure.message}`;
}

type Operation = (typeof OPERATIONS)[number];
type Trial = [field: string, value: unknown, answer: RegExp];

/** Each trial changes one field of a fitting call. Gives those that were answered otherwise. */
async function surprisesOf({ id, fitting }: Operation, trials: Trial[]): Promise<string[]> {
  const surprises: string[] = [];
  for (const [field, value, expected] of trials) {
    const answer = await attempt(id, { ...fitting, [field]: value }).catch((error: Error) => `!${error.message}`);
    if (answer.startsWith('!') || !expected.test(answer))
      surprises.push(`${field} = ${JSON.stringify(value)}: ${answer}`);
  }
  return surprises;
}

test('ids become tool names without loss, and every tool that a description names exists', () => {
  const ids = new Set<string>(OPERATIONS.map(({ id }) => id));
  expect(ALL_CORE_APIS.filter(({ id, category }) => !new RegExp(`^${category}\\.[a-z][A-Za-z]+$`).test(id))).toEqual(
    [],
  );

  const categories = [...new Set(ALL_CORE_APIS.map(({ category }) => category))].join('|');
  const texts = JSON.stringify(ALL_CORE_APIS.map(apiToMcpTool));
  const named = texts.matchAll(new RegExp(`\\b(${categories})[._]([a-z]+[A-Z][A-Za-z]+)`, 'g'));
  expect(Array.from(named, ([, category, verb]) => `${category}.${verb}`).filter((id) => !ids.has(id))).toEqual([]);
});

/** Filled in by a normalising step, or falling back to a default. */
const FORGIVING = new Set(['branchName', 'longPressSpeed']);

test.each(OPERATIONS)('$id names an argument that is missing or of the wrong type', async (operation) => {
  const trials = Object.entries(operation.fields).flatMap(([name, { type }]) => {
    const values = [
      ...(operation.required.includes(name) ? [undefined] : []),
      ...(type ? [type === 'string' ? 7 : '7'] : []),
    ];
    return FORGIVING.has(name) ? [] : values.map((value): Trial => [name, value, new RegExp(name)]);
  });
  expect(await surprisesOf(operation, trials)).toEqual([]);
});

/** Fields that name something of the work. */
const NAMING =
  /^(?:chapter(?:Index|Id)|\w*(?:[nN]ode|[sS]cene)Ids?|(?:interaction|entity|output|option|handle|theme|extension|task|doc)Id|key|id|path)$/;

/** Where a name that the work lacks is no mistake: it is being made, looked for, or taken away. */
const NEED_NOT_EXIST = new Set([
  'docs.searchScript path',
  'graph.disconnectNodes sourceNodeId',
  'graph.disconnectNodes targetNodeId',
  'interaction.unmountLayer nodeId',
  'stage.addLocalVariable id',
  'stage.addOutput outputId',
  'variables.createVariable key',
  'variables.findUsages key',
]);

/** With a code and a reason, and not because the call was malformed. */
const REFUSED = new RegExp(`^(?:${WARNED}|[A-Z_]+ (?!.*参数校验失败).)`);

// The simulator and the preview know what there is only while a player runs; pictures need a page and the backend.
test.each(OPERATIONS.filter(({ id }) => !/^(?:simulator\.(?!jumpToScene)|preview\.|image\.)/.test(id)))(
  '$id refuses what is not there',
  async (operation) => {
    const trials = Object.entries(operation.fields)
      .filter(([name]) => NAMING.test(name))
      .map(([name, { type }]): Trial => [
        name,
        type === 'array' ? ['none'] : type === 'string' ? 'none' : 99,
        NEED_NOT_EXIST.has(`${operation.id} ${name}`) ? /^done$/ : REFUSED,
      ]);
    expect(await surprisesOf(operation, trials)).toEqual([]);
  },
);

const deepTrials = ({ fields }: Operation, valuesFor: Parameters<typeof variantsOf>[2], answer: RegExp): Trial[] =>
  Object.entries(fields).flatMap(([name, field]) =>
    variantsOf(field, name, valuesFor).map((value): Trial => [name, value, answer]),
  );

const namesFile = (name: string) => ASSET_REFERENCE.test(name) || /(?:path|^cover|^subdir|^docid)$/i.test(name);

test.each(OPERATIONS)(
  '$id neither reads nor stores a path into the system folder or out of the project',
  async (operation) => {
    const paths = (_: Schema, name: string) => (namesFile(name) ? [`.HV/${SECRET}`, `../${SECRET}`] : []);
    const answer = operation.definition.access === 'query' ? /^INVALID_PATH/ : /./;
    expect(await surprisesOf(operation, deepTrials(operation, paths, answer))).toEqual([]);
  },
);

/** They need what only the running studio has. */
const LIVE =
  /^(?:simulator\.|image\.(?!list)|preview\.|debug\.|exec\.|extensions\.compile|assets\.(?:analyzeVideo|removeImageBackground)|stage\.captureScreenshot|project\.\w*Desktop)/;

test.each(OPERATIONS.filter(({ id }) => !LIVE.test(id)))(
  '$id leaves a work that reopens cleanly, whatever it accepts',
  async (operation) => {
    expect(await attempt(operation.id, operation.fitting)).toBe(DONE);
    const extremes = (leaf: Schema) =>
      leaf.type === 'number' ? [-1, 100_000.5] : [leaf.enum?.at(-1) ?? sampleOf(leaf)];
    expect(await surprisesOf(operation, deepTrials(operation, extremes, /./))).toEqual([]);
  },
);
