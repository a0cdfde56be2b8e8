/** Describes tool calls and their results to the author. The texts are in the dictionaries, under the tool's name. */
import { isPlainObject } from '#schema';
import { type TextValues, translate } from '#studio/i18n/language.tsx';
import { clipOptional } from './trace.ts';
import type { NameOf } from './workNames.ts';

type Fields = Record<string, unknown>;
/** Picks the values for a tool's summary; undefined or false when the result lacks them. */
type Facts = (fields: Fields, result: unknown) => TextValues | undefined | false;

const HIDDEN_ARG_KEYS = ['content', 'text', 'source', 'code', 'body'];
const MAX_VALUE_LEN = 72;
const SHOWN_NODES = 4;

const fieldsOf = (value: unknown): Fields => (isPlainObject(value) ? value : {});
const count = (value: unknown) => (Array.isArray(value) ? value.length : 0);
const said = (value: unknown) => (['string', 'number', 'boolean'].includes(typeof value) ? String(value).trim() : '');
const listOf = (value: unknown) => (Array.isArray(value) ? value.map(said).filter(Boolean) : []);
const when = (condition: unknown, text: string) => (condition ? text : '');
const labelOf = (node: unknown) => said(fieldsOf(node).label);
const textOf = (name: string, part: string, values?: TextValues) =>
  translate(`agent_tools.${name}.${part}`, '', values);

const listed: Facts = (_, result) => Array.isArray(result) && { n: result.length };

/** Takes values from fields of the result, and the length of lists. Gives nothing when the first field is missing. */
const given =
  (...keys: [string, ...string[]]): Facts =>
  (fields) =>
    Boolean(fields[keys[0]]) &&
    Object.fromEntries(
      keys.map((key) => [key, Array.isArray(fields[key]) ? count(fields[key]) : said(fields[key] ?? 0)]),
    );

const deleted =
  (idField: string, nameField: string): Facts =>
  (fields) =>
    Boolean(fields[idField]) && {
      name: said(fields[nameField] || fields[idField]),
      conditions: said(fields.cleanedConditionsCount ?? 0),
      effects: said(fields.cleanedEffectsCount ?? 0),
    };

const ofChapter: Facts = (chapter) =>
  Boolean(chapter.label) && {
    title: said(chapter.title) || labelOf(chapter),
    entry: labelOf(chapter.entryScene) || textOf('graph_getChapter', 'no_entry'),
    mount: labelOf(chapter.suggestedConnectFrom) || textOf('graph_getChapter', 'no_mount'),
    scenes: count(chapter.scenes),
    connections: count(chapter.connections),
  };

const ofInteraction: Facts = ({ interaction }) =>
  labelOf(interaction) !== '' && {
    label: labelOf(interaction),
    outputs: count(fieldsOf(fieldsOf(interaction).stage).outputs),
  };

const FACTS = new Map<string, Facts>(
  Object.entries({
    docs_listDocuments: listed,
    docs_readDocument: given('path'),
    docs_readDocumentRange: given('startLine', 'endLine', 'totalLines'),
    docs_searchScript: ({ totalMatches }) => typeof totalMatches === 'number' && { totalMatches },
    docs_extractOutline: ({ headings }) => count(headings) > 0 && { headings: count(headings) },
    docs_updateDocument: given('path'),
    assets_listMediaAssets: listed,
    assets_findReferencedAssets: listed,
    assets_findOrphanAssets: listed,
    assets_resolveLocalUrl: given('url'),
    assets_analyzeVideo: given('text'),
    graph_listChapters: given('chapters'),
    graph_getChapter: ofChapter,
    graph_getNode: given('label'),
    graph_createScene: ({ scene }) => labelOf(scene) !== '' && { label: labelOf(scene) },
    graph_createInteraction: ofInteraction,
    graph_updateNode: ({ changedFields }) => count(changedFields) > 0 && { fields: listOf(changedFields).join(', ') },
    // `deletedNodeIds` also holds the ids that were not found.
    graph_deleteNodes: ({ deletedNodeIds, missingNodeIds }) =>
      Boolean(deletedNodeIds) && { deletedNodeIds: count(deletedNodeIds) - count(missingNodeIds) },
    graph_batchCreateStoryBranch: given('createdSceneIds'),
    variables_listAll: given('variables', 'items'),
    variables_createVariable: ({ key, displayName }) => Boolean(key) && { name: said(displayName || key) },
    variables_deleteVariable: deleted('deletedKey', 'displayName'),
    variables_deleteItem: deleted('deletedId', 'name'),
    variables_validateExpression: given('valid'),
    variables_findUsages: listed,
    fs_readTextFile: given('relativePath'),
    fs_writeTextFile: given('relativePath'),
    fs_searchCode: listed,
    extensions_listDev: listed,
    extensions_createDev: given('folderSlug'),
    extensions_readFile: given('relativePath'),
    extensions_writeFile: given('relativePath'),
    extensions_compile: given('extensionId'),
    preview_openExtension: given('extensionId', 'viewId'),
    help_listOfficialDocs: listed,
    help_readOfficialDoc: given('title'),
    help_searchOfficialDocs: listed,
  } satisfies Record<string, Facts>),
);

/** Adds the path of the copy that was kept of an overwritten or deleted file. */
const withOriginal =
  (tool: string) =>
  ({ previousVersion }: Fields, summary: string): string =>
    summary + when(previousVersion, textOf(tool, 'kept', { path: said(previousVersion) }));

/** Tools whose summary needs more than the text "found" or "done". */
const SUMMARIES: Partial<Record<string, (fields: Fields, summary: string) => string>> = {
  docs_readDocument: ({ path, isDocx, totalWordCount }, summary) =>
    summary +
    when(path && isDocx, textOf('docs_readDocument', 'word')) +
    when(path && totalWordCount, textOf('docs_readDocument', 'length', { totalWordCount: said(totalWordCount) })),
  docs_updateDocument: withOriginal('docs_updateDocument'),
  fs_deletePath: withOriginal('fs_deletePath'),
  assets_analyzeVideo: ({ text, modelKey, usedFallback }, summary) =>
    summary +
    when(text && modelKey, textOf('assets_analyzeVideo', 'model', { modelKey: said(modelKey) })) +
    when(text && usedFallback, textOf('assets_analyzeVideo', 'fallback')),
  variables_validateExpression: ({ valid, error }, summary) => (!valid && said(error)) || summary,
  exec_runCommand: summarizeCommand,
};

function summarizeCommand({ argv, sandboxed, timedOut, ok }: Fields): string {
  const text = (part: string, values?: TextValues) => textOf('exec_runCommand', part, values);
  const command = listOf(argv).join(' ');
  const isOver = timedOut || typeof ok === 'boolean';
  if (command && !isOver) return command;
  const ending = timedOut ? 'timed_out' : ok ? 'succeeded' : 'failed';
  const outcome = text(isOver ? ending : 'running');
  return command
    ? text('found', { command, outcome, sandbox: text(sandboxed === true ? 'sandboxed' : 'free') })
    : text('bare', { outcome });
}

function getToolFriendlyName(name: string): string {
  const prefix = name.split('_', 1)[0]!;
  const group = textOf('group', prefix);
  if (group && prefix !== name) return `${group}: ${name.slice(prefix.length + 1)}`;
  return textOf(name, 'name') || name.replaceAll('_', ' ');
}

export const readToolError = (result: unknown): string =>
  said(isPlainObject(result) ? (result.error ?? result.message) : result) ||
  translate('agent.steps.failed', '操作执行失败');

export function getToolActionMeta(
  name: string,
  result?: unknown,
  failed = false,
): { displayName: string; summary?: string } {
  if (failed) return { displayName: getToolFriendlyName(name), summary: readToolError(result) };
  const displayName = textOf(name, 'name');
  if (!displayName) {
    return { displayName: getToolFriendlyName(name), summary: typeof result === 'string' ? result : undefined };
  }
  const fields = fieldsOf(result);
  const facts = FACTS.get(name)?.(fields, result);
  const summary = (facts ? textOf(name, 'found', facts) : textOf(name, 'done')) || undefined;
  return { displayName, summary: SUMMARIES[name]?.(fields, summary ?? '') ?? summary };
}

const argText = (key: string, values?: TextValues) => textOf('args', key, values);

const summarizeWriteTarget = (target: string, content: unknown) =>
  typeof content === 'string' && content ? argText('lines', { target, count: content.split('\n').length }) : target;

/** Summarises a call's arguments, with the names that `nameOf` knows in place of ids. */
export function summarizeConfirmArgs(name: string, args: Fields, nameOf: NameOf = () => undefined): string {
  const slug = said(args.folderSlug);
  const folder = when(slug, `extensions-dev/${slug}`);
  switch (name) {
    case 'graph_deleteNodes': {
      const ids = listOf(args.nodeIds).map((id) => nameOf(id) ?? id);
      return (
        (chapterText(args.chapterIndex, nameOf) || argText('this_chapter')) +
        when(ids.length, ` · ${ids.slice(0, SHOWN_NODES).join(', ')}`) +
        when(ids.length > SHOWN_NODES, argText('nodes_more', { count: ids.length }))
      );
    }
    case 'fs_writeTextFile':
      return summarizeWriteTarget(said(args.relativePath) || argText('file'), args.content);
    case 'fs_deletePath':
      return said(args.relativePath) || argText('file');
    case 'extensions_writeFile':
      return summarizeWriteTarget(
        [folder, said(args.fileName)].filter(Boolean).join('/') || argText('source'),
        args.content,
      );
    case 'extensions_createDev': {
      const title = said(args.name);
      return title && slug
        ? argText('named_folder', { name: title, folder: slug })
        : title || slug || argText('new_extension');
    }
    case 'extensions_compile':
      return folder || argText('extension');
    case 'preview_openExtension':
      return [said(args.extensionId), said(args.viewId)].filter(Boolean).join(' · ');
    case 'exec_runCommand':
      return (
        (listOf(args.argv).join(' ') || argText('command')) +
        when(said(args.cwdRelative), ` · ${said(args.cwdRelative)}`)
      );
    default:
      return fallbackArgSummary(args, nameOf);
  }
}

const chapterText = (index: unknown, nameOf: NameOf) =>
  typeof index === 'number' ? (nameOf(index) ?? argText('chapter', { number: index + 1 })) : '';

const fallbackArgSummary = (args: Fields, nameOf: NameOf) =>
  Object.entries(args)
    .filter(([key]) => !HIDDEN_ARG_KEYS.includes(key))
    .flatMap(([key, value]) => {
      if (key === 'chapterIndex') return chapterText(value, nameOf) || [];
      const ids = /Ids?$|^(?:id|key)$/.test(key) ? [value].flat().map(said) : [];
      const names = ids.map((id) => nameOf(id) ?? id).join(', ');
      const isNamed = ids.some(nameOf);
      const text = clipOptional(isNamed ? names : said(value) || listOf(value).join(', '), MAX_VALUE_LEN);
      return text ? [isNamed ? text : `${key}=${text}`] : [];
    })
    .slice(0, 3)
    .join(' · ');
