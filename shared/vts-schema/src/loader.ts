/** Opens a work: the texts of its bundle entries become a snapshot. */
import type { z } from 'zod';
import { verifyChecksum } from './checksum.ts';
import { renewCopiedChapters } from './copied-chapters.ts';
import { repairExitHandle } from './normalizers/connectionNormalizer.ts';
import { normalizeInteractionNode } from './normalizers/interactionNormalizer.ts';
import { normalizeLoadingScreen } from './normalizers/loadingScreen.ts';
import { normalizeSceneNode } from './normalizers/sceneNormalizer.ts';
import {
  type DropReport,
  formatSchemaIssues,
  inPlainWords,
  isPlainObject,
  salvageParse,
  type SalvageDrop,
} from './normalizers/schemaSalvage.ts';
import { normalizeChapterIndexes, normalizeThemeStyle } from './normalizers/snapshotNormalizer.ts';
import { PloqChapterSchema, type PloqChapter, type PloqConnection } from './ploq/chapter.ts';
import { healControlLayout } from './ploq/control-layout.ts';
import { PloqOfficialExtensionSchema, PloqRuntimeExtensionSchema } from './ploq/extensions.ts';
import { type PloqEntryRef, type PloqMain, PloqMainSchema, type PloqSnapshot } from './ploq/main.ts';
import { createEmptyPloqResources, PloqResourcesSchema } from './ploq/resources.ts';
import { resolveActiveTheme } from './ploq/theme.ts';
import { PloqVariablesFileSchema } from './ploq/variables.ts';

/**
 * The phase isn't tied to one entry: 'schema' covers a text that can't be parsed or doesn't fit in
 * any entry read by `readEntry`, and also a missing resources entry.
 */
export type PloqLoadPhase = 'main' | 'schema' | 'variables' | 'markdown' | 'chapter';

/** Thrown for a work that can't be opened. */
export class PloqLoadError extends Error {
  override readonly name = 'PloqLoadError';
  readonly phase: PloqLoadPhase;
  readonly path: string;

  constructor(phase: PloqLoadPhase, text: string, path: string, cause?: unknown) {
    super(`[PLOQ loader:${phase}] ${text}`, { cause });
    this.phase = phase;
    this.path = path;
  }

  /**
   * Gives a plain object. `message` and `cause` aren't enumerable on an error, so spreading or
   * serialising the error itself would lose them.
   */
  toDetails() {
    const { phase, path, message, cause } = this;
    return { phase, path, message, cause };
  }
}

/** Parts of the work that weren't loaded. */
export interface PloqLoadWarning {
  /**
   * 'checksum' is used when an extension entry is absent, unlisted or doesn't match its digest,
   * and 'schema' for data that was read but left out.
   */
  code: 'schema' | 'checksum';
  message: string;
  /** The bundle entry's path. */
  path: string;
}

export interface PloqLoadOptions {
  onWarning?: (warning: PloqLoadWarning) => void;
  /** Called for each chapter that loading hasn't changed. A save would write the same JSON, so the text can be kept. */
  onSameChapter?: (chapter: PloqChapter, stored: PloqEntryRef) => void;
  /** Throw instead of leaving out unreadable data, except in extensions. */
  strict?: boolean;
}

type Entries = Readonly<Record<string, string>>;

/**
 * Runs the generator to its end in one go. It is stepped by hand because a `for...of` loop would
 * discard the generator's return value, which is the snapshot.
 */
export function ingestPloqEntries(entries: Entries, options?: PloqLoadOptions): PloqSnapshot {
  const steps = loadingPloqEntries(entries, options);
  for (let step = steps.next(); ; step = steps.next()) if (step.done) return step.value;
}

/** Loads a work like `ingestPloqEntries`, but yields after each chapter, so that the page can handle input. */
export function* loadingPloqEntries(
  entries: Entries,
  options: PloqLoadOptions = {},
): Generator<void, PloqSnapshot, void> {
  // Fetches a text that the work can't do without. Extensions don't go through here, since a work
  // opens without them.
  const load = (phase: PloqLoadPhase, path: string, missing = `包内缺少 ${path}`) => {
    const text = textOf(entries, path);
    if (text === undefined) throw new PloqLoadError(phase, missing, path);
    return text;
  };
  // The manifest comes first, as it holds the paths of the other entries and the themes that
  // chapters are converted with.
  const main = readEntry(
    PloqMainSchema,
    load('main', 'main.json', '包内缺少 main.json 根清单'),
    'main.json',
    options,
    healMain,
  );
  const variables = readEntry(
    PloqVariablesFileSchema,
    load('variables', main.variables.path),
    main.variables.path,
    options,
  );
  const markdown = load('markdown', main.markdown.path);
  const themeLayout = resolveActiveTheme(main.themes)?.layout;
  const chapters: PloqChapter[] = [];
  // Holds the unchanged chapters back until the end, because the steps after this loop may still
  // change one of them.
  const sameChapters = new Map<PloqChapter, PloqEntryRef>();
  for (const [index, reference] of main.chapters.entries()) {
    const { path } = reference;
    let stored: unknown;
    // Keeps the parsed JSON as it was before healing, so that the finished chapter can be compared
    // with what the entry really contains.
    const heal = (raw: unknown, report: DropReport) => healChapter((stored = raw), themeLayout, report);
    const chapter = readEntry(
      PloqChapterSchema,
      load('chapter', path, `包内缺少章节文件 ${path}`),
      path,
      options,
      heal,
    );
    chapters.push(chapter);
    // A chapter whose index differs from its place counts as changed, since the final step
    // renumbers it. The deep comparison is skipped when nobody asks for the result.
    if (options.onSameChapter && chapter.index === index && isSameJson(stored, chapter)) {
      sameChapters.set(chapter, reference);
    }
    yield;
  }
  // A work may have no reference to resources and then gets an empty set. If there is a reference,
  // its entry has to exist.
  const resources = main.resources
    ? readEntry(PloqResourcesSchema, load('schema', main.resources.path), main.resources.path, options)
    : createEmptyPloqResources();

  const extensions = <S extends z.ZodType>(schema: S, label: string, reference?: PloqEntryRef) => {
    if (!reference) return [];
    const warn: Warn = (message, code = 'schema') => options.onWarning?.({ code, message, path: reference.path });
    return readExtensions(schema, label, readExtensionSegmentRaw(label, reference, main, entries, warn), warn);
  };
  const runtimeExtensions = extensions(PloqRuntimeExtensionSchema, '运行扩展', main.runtimeExtensions);
  const officialExtensions = extensions(PloqOfficialExtensionSchema, '官方扩展', main.officialExtensions);
  // Needs the runtime extensions, so it can't be part of `healMain`, which runs before they are
  // read.
  const { controlLayout } = healControlLayout(main, runtimeExtensions);
  const work: PloqSnapshot = {
    main: { ...main, controlLayout },
    variables,
    markdown,
    chapters,
    resources,
    runtimeExtensions,
    officialExtensions,
  };
  // Copied chapters get their own ids first. The repair looks nodes up by id, and with duplicates
  // it could check a connection against a node of another chapter. `work.main` is a shallow copy,
  // so connections repaired through `main` change in the work too.
  const changed = [...renewCopiedChapters(work), ...repairSourceHandles(main, chapters)];
  for (const chapter of changed) sameChapters.delete(chapter);
  // Runs after everything that can throw on bad entries, so a load that fails reports no chapter.
  // The map keeps the chapters' order.
  sameChapters.forEach((reference, chapter) => options.onSameChapter?.(chapter, reference));
  return normalizeChapterIndexes(work);
}

/**
 * Looks at own members only. A path such as `constructor` would otherwise find something on the
 * object's prototype.
 */
function textOf(entries: Entries, path: string): string | undefined {
  return Object.hasOwn(entries, path) ? entries[path] : undefined;
}

/** Parses one entry. Every error names the entry. */
function readEntry<S extends z.ZodType>(
  schema: S,
  text: string,
  path: string,
  options: PloqLoadOptions,
  heal: (raw: unknown, report: DropReport) => unknown = (raw) => raw,
): z.output<S> {
  try {
    const drops: SalvageDrop[] = [];
    const healed = heal(JSON.parse(text), (drop) => drops.push(drop));
    return parseSegment(schema, healed, path, options, drops);
  } catch (error) {
    // Errors from `parseSegment` already carry their path and message. Wrapping them again would
    // repeat the prefix and bury the first text in a cause.
    if (error instanceof PloqLoadError) throw error;
    throw new PloqLoadError('schema', `${path} 不符合 PLOQ schema：${formatSchemaIssues(error)}`, path, error);
  }
}

function parseSegment<S extends z.ZodType>(
  schema: S,
  value: unknown,
  path: string,
  { strict, onWarning }: PloqLoadOptions,
  healerDrops: SalvageDrop[],
): z.output<S> {
  const result = salvageParse(schema, value);
  if (!result.success) {
    throw new PloqLoadError('schema', `${path} 不符合 PLOQ schema：${formatSchemaIssues(result)}`, path);
  }
  // Healers can remove data before the schema sees it, so their drops have to be added for the
  // warning and the strict check to cover them.
  const drops = [...healerDrops, ...result.drops];
  if (drops.length > 0 && strict) {
    const text = `${path} 含当前版本不支持的数据（strict 模式禁止丢弃）：${formatDrops(drops)}`;
    throw new PloqLoadError('schema', text, path);
  }
  reportSalvageDrops(path, drops, onWarning);
  return result.data;
}

function reportSalvageDrops(path: string, drops: SalvageDrop[], onWarning: PloqLoadOptions['onWarning']): void {
  const total = drops.length;
  if (total === 0) return;
  // With 7 drops the message describes five and then gives the total. With exactly five it
  // describes them all and needs no suffix.
  const more = total > 5 ? `；等共 ${total} 处` : '';
  onWarning?.({
    code: 'schema',
    path,
    message: `${path} 含当前版本不支持的数据，已自动丢弃 ${total} 处（前向兼容自愈，其余内容照常装载）：${formatDrops(drops.slice(0, 5))}${more}`,
  });
}

function formatDrops(drops: SalvageDrop[]): string {
  return drops.map(({ path, reason }) => `${path}: ${reason}`).join('; ');
}

function healMain(raw: unknown): unknown {
  // Anything but an object is passed on unchanged, so that the schema rejects it with a proper
  // message.
  if (!isPlainObject(raw)) return raw;
  // The themes are normalised before the loading screen, which is built from them.
  const themes = Array.isArray(raw.themes) ? raw.themes.map(normalizeThemeStyle) : raw.themes;
  const meta = isPlainObject(raw.meta) ? raw.meta : {};
  const loadingScreen = normalizeLoadingScreen(raw.loadingScreen, themes, meta.screenOrientation);
  return { ...raw, themes, loadingScreen };
}

function healChapter(raw: unknown, themeLayout: unknown, report: DropReport): unknown {
  if (!isPlainObject(raw)) return raw;
  // Works on a copy, because the caller compares the raw object with the result afterwards.
  const chapter = { ...raw };
  if (Array.isArray(chapter.scenes)) chapter.scenes = chapter.scenes.map(normalizeSceneNode);
  // The healer of a node knows only paths inside that node, so the node's place is put in front:
  // `options.0` in the second interaction becomes `interactions.1.options.0`.
  if (Array.isArray(chapter.interactions)) {
    chapter.interactions = chapter.interactions.map((node, index) =>
      normalizeInteractionNode(node, themeLayout, (drop) =>
        report({ ...drop, path: `interactions.${index}.${drop.path}` }),
      ),
    );
  }
  return chapter;
}

/** Whether both values are deeply equal, with their members in the same order. */
function isSameJson(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  // An empty array and an empty object have the same keys, so the kinds have to be compared first.
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b || Array.isArray(a) !== Array.isArray(b)) return false;
  // The order counts because `JSON.stringify` writes members in that order, and the same values in
  // another order give a different text.
  const [names, others] = [Object.keys(a), Object.keys(b)];
  return (
    names.length === others.length &&
    names.every((name, index) => name === others[index] && isSameJson(a[name as never], b[name as never]))
  );
}

/** Repairs connections with an unknown source handle. Returns the changed chapters. */
function repairSourceHandles(main: PloqMain, chapters: PloqChapter[]): PloqChapter[] {
  // If two nodes share an id, the later one wins here, so ids must be unique across chapters by
  // now.
  const scenes = new Map(chapters.flatMap((chapter) => chapter.scenes).map((scene) => [scene.id, scene]));
  const interactions = new Map(chapters.flatMap((chapter) => chapter.interactions).map((node) => [node.id, node]));
  const repair = (connection: PloqConnection): boolean => {
    const { source, sourceHandle } = connection;
    const handles = scenes.get(source)?.handles ?? [];
    // A scene without handles leaves its connections as they are. Otherwise an unknown handle
    // falls back to the first: `gone` becomes `h-end-opening`.
    if (handles[0] && !handles.some(({ id }) => id === sourceHandle)) connection.sourceHandle = handles[0].id;
    const interaction = interactions.get(source);
    if (interaction) connection.sourceHandle = repairExitHandle(interaction, connection.sourceHandle);
    return connection.sourceHandle !== sourceHandle;
  };
  // These connections belong to no chapter, so whether they changed isn't passed on.
  main.globalConnections.forEach(repair);
  // Uses `filter` and not `some`, which would stop at the first repaired connection and leave the
  // rest of the chapter unrepaired.
  return chapters.filter(({ connections }) => connections.filter(repair).length > 0);
}

type Warn = (message: string, code?: PloqLoadWarning['code']) => void;

/** Parses extension records. Each record that can't be read is left out with a warning. */
function readExtensions<S extends z.ZodType>(schema: S, label: string, list: unknown[], warn: Warn): z.output<S>[] {
  return list.flatMap((raw) => {
    // A record is taken whole or not at all. Nothing is salvaged from inside it, and `strict` has
    // no influence here.
    const reading = schema.safeParse(raw, inPlainWords);
    if (reading.success) return [reading.data];
    warn(`${label}条目不符合 PLOQ schema（已丢弃该条，其余保留）：${formatSchemaIssues(reading.error)}`);
    return [];
  });
}

/** Reads an entry with extensions. Since these may be code, a text that doesn't match its checksum is left out. */
function readExtensionSegmentRaw(
  label: string,
  { path, checksum }: PloqEntryRef,
  { checksums }: PloqMain,
  entries: Entries,
  warn: Warn,
): unknown[] {
  const text = textOf(entries, path);
  // The reference's checksum has to agree with the manifest's list as well as with the text. A
  // missing text is ruled out before the digest is computed.
  const isListed = Object.hasOwn(checksums, path) && checksums[path] === checksum;
  if (text === undefined || !isListed || !verifyChecksum(text, checksum)) {
    warn(`${label}文件缺失或摘要不匹配：该段已降级为空，作品正文不受影响`, 'checksum');
    return [];
  }
  try {
    const list: unknown = JSON.parse(text);
    // JSON that isn't a list gets its own warning and then, like JSON that can't be parsed, ends
    // in the empty list below.
    if (Array.isArray(list)) return list;
    warn(`${label}顶层结构不是数组：该段已降级为空，作品正文不受影响`);
  } catch {
    warn(`${label}不是合法 JSON：该段已降级为空，作品正文不受影响`);
  }
  return [];
}
