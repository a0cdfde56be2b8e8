import type { Plugin } from 'vite';

/**
 * Parts of zod that tree shaking can't drop and the player never uses: output as JSON Schema, support for circular
 * values, and English messages, since the format reports issues in Chinese.
 */
const UNUSED = /[\\/]zod[\\/]v4[\\/](core[\\/](json-schema-processors|to-json-schema|memoizer)|locales[\\/]en)\.js$/;
const SCHEMAS = /[\\/]zod[\\/]v4[\\/]classic[\\/]schemas\.js$/;

/** Methods that add one check, such as "email". The format calls only the ones that this pattern excludes. */
const UNUSED_CHECKS =
  /^ {4}(?!regex|min|max|refine|superRefine|overwrite)\w+\([^)]*\) \{\n +return this\.check\(.*\);\n {4}\},\n/gm;

/** Schema methods that the player never calls, such as `parseAsync`, `validate` and `encode`. */
const UNUSED_READINGS =
  /^ {4}(?:async )?(?:\w+Async|validate|\w*(?:[eE]n|[dD]e)code)(?:: .*function \w+)?\(data, params\) \{\n.*\n {4}\},\n/gm;

export const leanZod = (): Plugin => ({
  name: 'player-lean-zod',
  apply: 'build',
  transform: {
    filter: { id: [UNUSED, SCHEMAS] },
    handler(code, id) {
      if (SCHEMAS.test(id)) return code.replace(UNUSED_CHECKS, '').replace(UNUSED_READINGS, '');
      if (id.endsWith('en.js')) return "export { default } from './zh-CN.js';";
      const names = [...code.matchAll(/^export (?:const|function) (\w+)/gm)].map(([, name]) => name);
      return names.map((name) => `export const ${name} = () => undefined;`).join('\n');
    },
  },
});
