/** The lint rule that keeps imports inside `studio/src` going down the floors of ARCHITECTURE.md. */
import { dirname, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Stands for the files that lie in `studio/src` itself. */
const ENTRY = '.';

/** From the ground up. Within a floor, a folder may import those to its left, so that no two import each other. */
const FLOORS = [
  ['i18n', 'platform', 'diagnostics'],
  ['components', 'registries'],
  ['auth'],
  ['connectivity', 'state'],
  ['extensibility', 'player-extensibility', 'core-api'],
  ['settings', 'layout', 'canvas-nodes', 'image-editor', 'viewers', 'templates', 'agent', 'mcp'],
  ['shell', ENTRY],
];
const ORDER = FLOORS.flat();

const SOURCE = fileURLToPath(new URL('../studio/src', import.meta.url));
const ALIAS = '#studio/';

/** The top folder of `studio/src` that holds a file; undefined for a file outside. */
function folderOf(file) {
  const [first, ...rest] = relative(SOURCE, file).split(sep);
  if (first === '..') return undefined;
  return rest.length > 0 ? first : ENTRY;
}

function importedFolder(importer, specifier) {
  if (specifier.startsWith(ALIAS)) return folderOf(join(SOURCE, specifier.slice(ALIAS.length)));
  return specifier.startsWith('.') ? folderOf(resolve(dirname(importer), specifier)) : undefined;
}

function describe(folder) {
  const floor = FLOORS.findIndex((folders) => folders.includes(folder)) + 1;
  return `${folder === ENTRY ? 'the entry' : `${folder}/`} (floor ${floor})`;
}

function create(context) {
  const own = folderOf(context.filename);
  if (!own) return {};
  if (!ORDER.includes(own)) {
    const message = `${own}/ is on no floor. Move the file to its subject, or add the folder to tools/lint-floors.js.`;
    return { Program: (node) => context.report({ node, message }) };
  }
  const check = ({ source }) => {
    const specifier = source?.value ?? source?.quasis?.[0].value.cooked;
    const imported = typeof specifier === 'string' && importedFolder(context.filename, specifier);
    if (ORDER.indexOf(imported) <= ORDER.indexOf(own)) return;
    context.report({
      node: source,
      message: `${describe(own)} may not import ${describe(imported)}, which comes after it in tools/lint-floors.js. Move what both need down, or let the upper one register it.`,
    });
  };
  return {
    ImportDeclaration: check,
    ImportExpression: check,
    TSImportType: check,
    ExportAllDeclaration: check,
    ExportNamedDeclaration: check,
  };
}

export default { meta: { name: 'studio' }, rules: { floors: { create } } };
