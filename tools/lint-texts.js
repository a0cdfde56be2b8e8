/**
 * The lint rule that holds the Chinese beside a key to the dictionary's, which authors read. So a search for a text on
 * the screen finds the code that shows it.
 */
import { readFileSync } from 'node:fs';

const FOLDER = 'studio/src/i18n';
const LOOKUPS = ['t', 'translate'];

function* flatten(table, prefix = '') {
  for (const [segment, entry] of Object.entries(table)) {
    if (typeof entry === 'string') yield [prefix + segment, entry];
    else yield* flatten(entry, `${prefix}${segment}.`);
  }
}

const readTexts = (name) => [...flatten(JSON.parse(readFileSync(new URL(`../${FOLDER}/${name}`, import.meta.url))))];
const TEXTS = new Map(['zh.json', 'zh.workbench.json'].flatMap(readTexts));

function stringIn(node) {
  const value =
    node?.type === 'TemplateLiteral' && !node.expressions.length ? node.quasis[0].value.cooked : node?.value;
  return typeof value === 'string' ? value : undefined;
}

function create(context) {
  /** Checks what follows each key in a list. A text that the code gets from elsewhere can't be checked. */
  const check = (nodes, needsText) => {
    for (const [index, node] of nodes.entries()) {
      const text = TEXTS.get(stringIn(node));
      const beside = nodes[index + 1];
      const words = stringIn(beside);
      if (text === undefined || words === text || TEXTS.has(words)) continue;
      if (beside ? words === undefined : !needsText) continue;
      const written = JSON.stringify(text);
      context.report({
        node: beside ?? node,
        message: `Authors read ${written} here. Write that beside the key (\`npm run fix\` does), or change the text in ${FOLDER}.`,
        fix: (fixer) => (beside ? fixer.replaceText(beside, written) : fixer.insertTextAfter(node, `, ${written}`)),
      });
    }
  };
  /** Without a dictionary's text, English authors would read the Chinese beside the key. */
  const checkKey = ([node]) => {
    const key = stringIn(node);
    // One without a dot belongs to a view that looks up its own section.
    if (!key?.includes('.') || TEXTS.has(key)) return;
    context.report({ node, message: `No dictionary in ${FOLDER} has the key "${key}".` });
  };
  return {
    ArrayExpression: ({ elements }) => check(elements, false),
    CallExpression({ callee, arguments: values }) {
      const isLookup = LOOKUPS.includes(callee.name ?? callee.property?.name);
      if (isLookup) checkKey(values);
      check(values, isLookup);
    },
  };
}

export default { meta: { name: 'texts' }, rules: { dictionary: { meta: { fixable: 'code' }, create } } };
